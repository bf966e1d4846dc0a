#pragma once

#include "core/base/Result.h"

namespace kiv {

// How far this process yields to others. Threads made later inherit it.
struct ProcessPriority {
  static Result<> lowerCPUPriority();  // to the lowest priority; to be called before there are other threads
  static Result<> setDiskIOThrottled(bool isThrottled);
};

}  // namespace kiv
