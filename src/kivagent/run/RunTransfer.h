#pragma once

#include <algorithm>

#include "core/http/DataTransferDelegate.h"
#include "kivagent/run/Run.h"
#include "model/BackupPlanTransferRate.h"

namespace kiv {

// Follows what one thread of a run uploads, and counts it for the user.
class RunTransfer final : public DataTransferDelegate {
 public:
  explicit RunTransfer(Run& run) : run_(run) {}
  // The plan limits the rate of all threads together, so each gets its share of it.
  void setThreadCount(size_t count) { threadCount_ = count; }

  // For each object anew: the plan's limit may begin or end while a thread has a long file in hand.
  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override {
    HTTPThrottle throttle = BackupPlanTransferRate::currentThrottle(run_.request.plan.transferRateJSON, now());
    if (throttle.throttleKBPS > 0) throttle.throttleKBPS = std::max<uint64_t>(throttle.throttleKBPS / threadCount_, 1);
    return throttle;
  }
  Result<> dataTransferShouldContinue() override { return run_.control.opShouldContinue(); }
  Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) override {
    run_.progress.bytesUploaded += countSinceLastCall;
    currentRequestBytesUploaded_ += countSinceLastCall;
    return dataTransferShouldContinue();
  }
  void dataTransferDidRestart() override {
    run_.progress.bytesUploaded -= currentRequestBytesUploaded_;
    currentRequestBytesUploaded_ = 0;
  }
  void dataTransferDidCompleteWithError(const Error*) override { currentRequestBytesUploaded_ = 0; }

 private:
  Run& run_;
  size_t threadCount_ = 1;
  uint64_t currentRequestBytesUploaded_ = 0;
};

}  // namespace kiv
