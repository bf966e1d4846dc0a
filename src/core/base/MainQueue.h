#pragma once

#include <boost/asio/io_context.hpp>
#include <chrono>
#include <functional>
#include <memory>

#include "core/base/Date.h"

namespace kiv {

// Runs blocks one after another on the thread that calls run(). Timers and the few objects confined to one thread live
// here. The main queue never waits for a worker; a worker may wait for it.
class MainQueue {
 public:
  MainQueue();
  ~MainQueue();

  void run();   // until stop()
  void stop();  // from any thread; blocks not yet begun are dropped
  bool isCurrent() const;

  void post(std::function<void()> block);
  // Runs the block and waits for its end; in place when already on the queue.
  // False when the queue stopped before it ran the block.
  bool runAndWait(std::function<void()> block);
  void after(std::chrono::nanoseconds delay, std::function<void()> block);

  boost::asio::io_context& context();

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace kiv
