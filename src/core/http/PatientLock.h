#pragma once

#include <chrono>
#include <mutex>

#include "core/base/OpDelegate.h"

namespace kiv {

// For what is held during requests: whoever waits for it asks the op delegate twice a second whether to go on.
inline Result<std::unique_lock<std::timed_mutex>> lockPatiently(std::timed_mutex& mutex, OpDelegate* opDelegate) {
  std::unique_lock lock(mutex, std::defer_lock);
  // By the clock on the wall, because the thread sanitizer doesn't see waits by the steady one.
  while (!lock.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(500)))
    TRY(shouldContinue(opDelegate));
  return lock;
}

}  // namespace kiv
