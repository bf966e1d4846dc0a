#pragma once

#include <stop_token>

#include "core/base/Result.h"

namespace kiv {

// Says whether a long operation may go on. Asked between its steps, from the thread that does the work.
class OpDelegate {
 public:
  virtual ~OpDelegate() = default;
  virtual Result<> opShouldContinue() = 0;
  // Somebody waits for the end of the work: better an error soon than minutes of new attempts.
  virtual bool isAwaited() const { return false; }
};

// It may be absent wherever it is passed. Work that nobody can stop is short, and awaited, too.
inline Result<> shouldContinue(OpDelegate* delegate) {
  return delegate ? delegate->opShouldContinue() : Result<>();
}
inline bool isAwaited(const OpDelegate* delegate) {
  return !delegate || delegate->isAwaited();
}

// Lets work go on until it is told to stop, which fails with code::kStopped. Any thread.
class Stoppable : public OpDelegate {
 public:
  // Of a stop's error. The texts must outlive this.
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
