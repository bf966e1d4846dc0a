#include "core/net/NetMonitor.h"

#include <algorithm>
#include <numeric>

#include "core/base/ZoLog.h"

namespace kiv {

double NetMonitor::sample(double bytesPerSecond, const Result<NetMonSample>& current) {
  using Seconds = std::chrono::duration<double>;
  bpsSamples_[numBPSSamples_++ % bpsSamples_.size()] = bytesPerSecond;
  if (numBPSSamples_ == 1) return 1;
  if (!current) {
    LOG_ERROR("failed to get net stats: {}", current.error());
    return 1;
  }

  const auto previous = std::exchange(currentSample_, *current);
  if (current->rawBytesIn >= previous.rawBytesIn && bytesPerSecond > 0) {
    uint64_t received = current->rawBytesIn - previous.rawBytesIn;
    if (received > 300) received -= 300;  // there is always some chatter
    if (static_cast<double>(received) > 0.3 * bytesPerSecond * Seconds(current->time - previous.time).count())
      overThresholdTime_ = current->time;
  }
  return std::clamp(Seconds(current->time - overThresholdTime_) / kRecovery, 0.0001, 1.0);
}

double NetMonitor::averageBPS() const {
  return std::accumulate(bpsSamples_.begin(), bpsSamples_.end(), 0.0) /
         static_cast<double>(std::min<uint64_t>(numBPSSamples_, bpsSamples_.size()));
}

}  // namespace kiv
