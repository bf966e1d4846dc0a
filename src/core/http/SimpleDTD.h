#pragma once

#include "core/http/ConnectionSleeper.h"

namespace kiv {

// A transfer that goes on for as long as the operation it belongs to, under one limit.
class SimpleDTD final : public DataTransferDelegate {
 public:
  explicit SimpleDTD(OpDelegate* opDelegate, std::optional<HTTPThrottle> throttle = {})
      : opDelegate_(opDelegate), throttle_(throttle) {}

  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override { return throttle_; }
  Result<> dataTransferShouldContinue() override { return shouldContinue(opDelegate_); }
  Result<> dataTransferDidUploadBytes(uint64_t count) override {
    if (throttle_) sleeper_.sleepWithBytesTransmittedThisTime(count, *throttle_);
    return shouldContinue(opDelegate_);
  }
  void dataTransferDidRestart() override {}
  void dataTransferDidCompleteWithError(const Error*) override {}

 private:
  OpDelegate* opDelegate_;
  std::optional<HTTPThrottle> throttle_;
  ConnectionSleeper sleeper_;
};

}  // namespace kiv
