#pragma once

#include <boost/asio/io_context.hpp>
#include <chrono>
#include <functional>
#include <memory>

namespace kiv {

// Runs blocks one after another on the thread that calls run(). Timers and the few objects confined to one thread live
// here. The main queue never waits for a worker; a worker may wait for it. Any thread may call it.
// Before run() no thread counts as being on the queue: start-up that must run there is posted.
class MainQueue {
 public:
  MainQueue();
  ~MainQueue();

  void run();   // until stop()
  void stop();  // for good; blocks not yet begun are dropped
  bool isCurrent() const;

  void post(std::function<void()> block);
  // Runs the block and waits for its end; in place when already on the queue.
  // False when the queue stopped before it ran the block.
  bool runAndWait(std::function<void()> block);
  void after(std::chrono::nanoseconds delay, std::function<void()> block);

  boost::asio::io_context& context();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace kiv
