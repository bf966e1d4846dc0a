#pragma once

#include "core/base/Result.h"

namespace kiv {

// The service manager that started this process, and keeps dependent services waiting until it is ready.
struct ServiceManager {
  static Result<> tellReady();  // does nothing when no service manager waits for it
};

}  // namespace kiv
