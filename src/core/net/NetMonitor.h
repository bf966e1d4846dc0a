#pragma once

#include <array>
#include <chrono>
#include <cstdint>

#include "core/base/Result.h"

namespace kiv {

// The bytes that all interfaces had received at one moment.
struct NetMonSample {
  std::chrono::steady_clock::time_point time;
  uint64_t rawBytesIn = 0;
};

// Notices when other programs use the network, and tells its caller to yield for some seconds. One thread at a time.
class NetMonitor final {
 public:
  explicit NetMonitor(NetMonSample first) : currentSample_(first), overThresholdTime_(first.time - kRecovery) {}

  // Takes the caller's own rate and the counter as it stands now. Returns the share of its full speed, from 0.0001 to
  // 1, at which the caller should go on.
  double sample(double bytesPerSecond, const Result<NetMonSample>& current);
  double averageBPS() const;  // of the last four rates; not a number before the first

 private:
  static constexpr std::chrono::seconds kRecovery{8};

  NetMonSample currentSample_;
  std::chrono::steady_clock::time_point overThresholdTime_;
  uint64_t numBPSSamples_ = 0;
  std::array<double, 4> bpsSamples_{};
};

}  // namespace kiv
