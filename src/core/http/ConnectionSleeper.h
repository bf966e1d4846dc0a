#pragma once

#include <chrono>
#include <thread>

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Paces one sender that transmits in pieces. One that was slower than its limit may catch up.
class ConnectionSleeper final {
 public:
  void sleepWithBytesTransmittedThisTime(uint64_t count, const HTTPThrottle& throttle) {
    const auto now = Clock::now();
    const uint64_t rate = throttle.bytesPerSecond();
    if (!rate || !due_) {
      due_ = now;
      return;
    }
    // When the piece ends at the limited rate, counted from the end of the one before.
    *due_ += std::chrono::duration_cast<Clock::duration>(
        std::chrono::duration<double>(static_cast<double>(count) / static_cast<double>(rate)));
    std::this_thread::sleep_until(*due_);
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::optional<Clock::time_point> due_;
};

}  // namespace kiv
