#pragma once

#include "core/http/DataTransferDelegate.h"
#include "kivagent/run/Run.h"
#include "model/BackupPlanTransferRate.h"

namespace kiv {

// Follows what one thread of a run uploads, and counts it for the user.
class RunTransfer final : public DataTransferDelegate {
 public:
  explicit RunTransfer(Run& run) : run_(run) {}
  // For each object anew: the plan's limit may begin or end while a thread has a long file in hand.
  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override {
    return throttle_ = BackupPlanTransferRate::currentThrottle(run_.request.plan.transferRateJSON, now());
  }
  Result<> dataTransferShouldContinue() override { return run_.control.opShouldContinue(); }
  Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) override {
    run_.progress.bytesUploaded += countSinceLastCall;
    run_.progress.lastUpload = std::chrono::steady_clock::now();
    currentRequestBytesUploaded_ += countSinceLastCall;
    run_.sleeper.sleepWithBytesTransmittedThisTime(countSinceLastCall, throttle_);
    return dataTransferShouldContinue();
  }
  void dataTransferDidRestart() override {
    run_.progress.bytesUploaded -= currentRequestBytesUploaded_;
    currentRequestBytesUploaded_ = 0;
  }
  void dataTransferDidCompleteWithError(const Error*) override { currentRequestBytesUploaded_ = 0; }

 private:
  Run& run_;
  HTTPThrottle throttle_;
  uint64_t currentRequestBytesUploaded_ = 0;
};

}  // namespace kiv
