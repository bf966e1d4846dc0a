#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Follows one object on its way to a service, over all requests and attempts, for the delegate of the whole transfer.
// The delegate hears of the object's own bytes, not of those around them. Without a delegate, the op delegate is asked
// while requests run: a service can be silent for minutes.
class CloudTransfer final : public DataTransferDelegate {
 public:
  CloudTransfer(DataTransferDelegate* delegate, OpDelegate* opDelegate)
      : delegate_(delegate), opDelegate_(opDelegate) {}

  // Call before each request. The request carries `head` other bytes and then `length` bytes of the object; the service
  // already has the `arrived` bytes before them. If the delegate was told of more, it counts anew.
  void begin(uint64_t arrived, uint64_t head, uint64_t length) {
    if (told_ > arrived) {
      delegate_->dataTransferDidRestart();
      told_ = 0;
    }
    arrived_ = arrived;
    head_ = head;
    length_ = length;
    sent_ = 0;
    (void)tell(arrived);
  }

  // The error with which a delegate ended the transfer.
  const std::optional<Error>& refusal() const { return refusal_; }

  // Whether a body was sent twice within one attempt: the service may have taken it twice.
  bool hasRestarted() const { return hasRestarted_; }

  // Tells the delegate that the whole transfer has ended, and returns the result.
  template <class T>
  Result<T> finish(Result<T> result) {
    if (delegate_) delegate_->dataTransferDidCompleteWithError(result ? nullptr : &result.error());
    return result;
  }

  std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() override {
    return delegate_ ? delegate_->dataTransferDelegateHTTPThrottle() : std::nullopt;
  }
  Result<> dataTransferShouldContinue() override {
    return kept(delegate_ ? delegate_->dataTransferShouldContinue() : shouldContinue(opDelegate_));
  }
  Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) override {
    sent_ += countSinceLastCall;
    return tell(arrived_ + std::min(length_, sent_ - std::min(sent_, head_)));
  }
  // Called when the same attempt sends its body again: after a redirect, or when an idle connection was found dead.
  void dataTransferDidRestart() override {
    hasRestarted_ = true;
    begin(arrived_, head_, length_);
  }
  void dataTransferDidCompleteWithError(const Error*) override {}

 private:
  Result<> tell(uint64_t count) {
    if (!delegate_ || count <= told_) return {};
    return kept(delegate_->dataTransferDidUploadBytes(count - std::exchange(told_, count)));
  }
  Result<> kept(Result<> result) {
    if (!result) refusal_ = result.error();
    return result;
  }

  DataTransferDelegate* delegate_;
  OpDelegate* opDelegate_;
  uint64_t arrived_ = 0, head_ = 0, length_ = 0;
  uint64_t sent_ = 0;  // bytes of the present request
  uint64_t told_ = 0;  // bytes of the object that the delegate was told of
  bool hasRestarted_ = false;
  std::optional<Error> refusal_;
};

}  // namespace kiv
