#pragma once

#include <functional>
#include <memory>

#include "core/base/MainQueue.h"

namespace kiv {

// Runs a block once on the main queue when the wall clock has moved on by the delay. Time asleep counts: a timer that
// came due meanwhile fires on waking. A timer that was destroyed or invalidated never fires.
// Any thread may make and invalidate one; the queue must outlive it.
class DispatchTimer {
 public:
  DispatchTimer(MainQueue& queue, double delaySeconds, std::function<void()> block);
  ~DispatchTimer();
  void invalidate();  // harmless when repeated

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kiv
