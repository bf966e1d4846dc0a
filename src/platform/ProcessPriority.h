#pragma once

#include "core/base/Result.h"

namespace kiv {

// How much this process stands back for others. Threads made later inherit it.
struct ProcessPriority {
  static Result<> lowerCPUPriority();  // to the last nice value; to be called before there are other threads
  static Result<> setDiskIOThrottled(bool isThrottled);
};

}  // namespace kiv
