#pragma once

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <thread>

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Paces all transfers that share one limit. When they were slower than the limit, they may catch up by a second at
// most. Any thread may use it.
class ConnectionSleeper final {
 public:
  // To be called after each piece. The time counts from the first call, which doesn't wait.
  void sleepWithBytesTransmittedThisTime(uint64_t count, const HTTPThrottle& throttle) {
    const uint64_t rate = throttle.bytesPerSecond();
    if (!rate) return;
    const std::chrono::duration<double> time(static_cast<double>(count) / static_cast<double>(rate));
    std::unique_lock lock(mutex_);
    const auto now = Clock::now();
    due_ =
        due_ ? std::max(*due_, now - std::chrono::seconds(1)) + std::chrono::duration_cast<Clock::duration>(time) : now;
    const auto due = *due_;
    lock.unlock();
    std::this_thread::sleep_until(due);
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::mutex mutex_;                      // guards due_
  std::optional<Clock::time_point> due_;  // when all that was sent has taken the time that it should
};

}  // namespace kiv
