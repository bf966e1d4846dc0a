#pragma once

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Counts what one transfer has uploaded on its way to another delegate. One transfer at a time.
class DTDWrapper final : public DataTransferDelegate {
 public:
  explicit DTDWrapper(DataTransferDelegate& delegate) : delegate_(delegate) {}

  uint64_t countOfBytesUploaded = 0;

  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override {
    return delegate_.dataTransferDelegateHTTPThrottle();
  }
  Result<> dataTransferShouldContinue() override { return delegate_.dataTransferShouldContinue(); }
  Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) override {
    countOfBytesUploaded += countSinceLastCall;
    return delegate_.dataTransferDidUploadBytes(countSinceLastCall);
  }
  void dataTransferDidRestart() override {
    delegate_.dataTransferDidRestart();
    countOfBytesUploaded = 0;
  }
  void dataTransferDidCompleteWithError(const Error* error) override {
    delegate_.dataTransferDidCompleteWithError(error);
    if (error) countOfBytesUploaded = 0;
  }

 private:
  DataTransferDelegate& delegate_;
};

}  // namespace kiv
