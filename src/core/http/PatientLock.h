#pragma once

#include <chrono>
#include <mutex>

#include "core/base/OpDelegate.h"

namespace kiv {

// Locks a mutex that is held during whole requests: while it waits, it asks the op delegate twice a second whether to
// go on.
inline Result<std::unique_lock<std::timed_mutex>> lockPatiently(std::timed_mutex& mutex, OpDelegate* opDelegate) {
  std::unique_lock lock(mutex, std::defer_lock);
  // The system clock, because the thread sanitizer doesn't see waits by the steady clock.
  while (!lock.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(500)))
    TRY(shouldContinue(opDelegate));
  return lock;
}

}  // namespace kiv
