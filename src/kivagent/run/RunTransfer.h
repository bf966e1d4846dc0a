#pragma once

#include "core/http/DataTransferDelegate.h"
#include "kivagent/run/Run.h"

namespace kiv {

// Follows what one thread of a run uploads, and counts it for the user.
class RunTransfer final : public DataTransferDelegate {
 public:
  explicit RunTransfer(Run& run, HTTPThrottle throttle = {}) : run_(run), throttle_(throttle) {}
  void setThrottle(const HTTPThrottle& throttle) { throttle_ = throttle; }

  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override { return throttle_; }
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
  HTTPThrottle throttle_;
  uint64_t currentRequestBytesUploaded_ = 0;
};

}  // namespace kiv
