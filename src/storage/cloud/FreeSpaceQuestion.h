#pragma once

#include <chrono>

#include "core/base/OpDelegate.h"

namespace kiv {

// Ends a question for free space after 5 seconds: the answer helps a run, but isn't worth a long wait for a silent
// service, which would hold up a stop.
class FreeSpaceQuestion final : public OpDelegate {
 public:
  Result<> opShouldContinue() override {
    if (Clock::now() < end_) return {};
    return fail(kURLErrorDomain, url::kTimedOut, "The service doesn't say how much space is free.");
  }
  bool isAwaited() const override { return true; }

 private:
  using Clock = std::chrono::steady_clock;
  const Clock::time_point end_ = Clock::now() + std::chrono::seconds(5);
};

}  // namespace kiv
