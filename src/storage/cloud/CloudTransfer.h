#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "core/http/DataTransferDelegate.h"

namespace kiv {

// Follows one object on its way to a service, however many requests and attempts that takes, for the delegate of the
// whole transfer. That one hears of the object's own bytes, not of those around them. Without it, the op delegate is
// asked while requests run: a service can be silent for minutes.
class CloudTransfer final : public DataTransferDelegate {
 public:
  CloudTransfer(DataTransferDelegate* delegate, OpDelegate* opDelegate)
      : delegate_(delegate), opDelegate_(opDelegate) {}

  // The next request carries `length` of the object's bytes behind `head` other ones; the service has the `arrived`
  // bytes before them. When that is less than was told, the delegate counts anew.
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

  // The own error of whichever delegate wanted the transfer to end.
  const std::optional<Error>& refusal() const { return refusal_; }

  // Some body was sent twice within one attempt: the service may have taken it twice.
  bool hasRestarted() const { return hasRestarted_; }

  // The end of the whole transfer. Hands the result on.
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
  // A redirect, or a line at rest that was found dead: the same body once more, in the same attempt.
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
  uint64_t sent_ = 0;  // of the present request
  uint64_t told_ = 0;  // of the object
  bool hasRestarted_ = false;
  std::optional<Error> refusal_;
};

}  // namespace kiv
