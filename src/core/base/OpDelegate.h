#pragma once

#include <stop_token>

#include "core/base/Result.h"

namespace kiv {

// Says whether a long operation may go on. Asked between its steps, from the thread that does the work.
class OpDelegate {
 public:
  virtual ~OpDelegate() = default;
  virtual Result<> opShouldContinue() = 0;
  // True when somebody waits for the work to end: an early error serves them better than minutes of retries.
  virtual bool isAwaited() const { return false; }
};

// A delegate may be null wherever one is passed: such work is short, can't be stopped, and counts as awaited.
inline Result<> shouldContinue(OpDelegate* delegate) {
  return delegate ? delegate->opShouldContinue() : Result<>();
}
inline bool isAwaited(const OpDelegate* delegate) {
  return !delegate || delegate->isAwaited();
}

// Lets work go on until requestStop(), after which it fails with code::kStopped. Any thread may use it.
class Stoppable : public OpDelegate {
 public:
  // The domain and description of the error that a stop causes. Both texts must outlive this object.
  explicit Stoppable(std::string_view errorDomain, std::string_view description = "abort requested")
      : errorDomain_(errorDomain), description_(description) {}

  void requestStop() { stop_.request_stop(); }
  bool stopRequested() const { return stop_.stop_requested(); }
  std::stop_token stopToken() const { return stop_.get_token(); }
  Result<> opShouldContinue() override {
    if (stopRequested()) return fail(errorDomain_, code::kStopped, std::string(description_));
    return {};
  }

 private:
  const std::string_view errorDomain_, description_;
  std::stop_source stop_;
};

}  // namespace kiv
