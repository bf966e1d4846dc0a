#include "core/base/MainQueue.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <deque>
#include <future>
#include <mutex>

namespace kiv {

struct MainQueue::State {
  void runNext() {
    std::function<void()> block;
    {
      std::lock_guard lock(mutex);
      if (blocks.empty()) return;  // stopped meanwhile
      block = std::move(blocks.front());
      blocks.pop_front();
    }
    block();
  }

  std::mutex mutex;  // guards blocks and stopped
  // Asio would keep blocks that never ran until the context is destroyed. Kept here, stop() can drop them, which wakes
  // the threads that wait for one in runAndWait().
  std::deque<std::function<void()>> blocks;
  bool stopped = false;
  boost::asio::io_context context;
  boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work = make_work_guard(context);
};

MainQueue::MainQueue() : state_(std::make_unique<State>()) {}

MainQueue::~MainQueue() = default;

void MainQueue::run() {
  state_->context.run();
}

void MainQueue::stop() {
  std::deque<std::function<void()>> dropped;  // destroyed without the lock
  std::lock_guard lock(state_->mutex);
  state_->stopped = true;
  dropped.swap(state_->blocks);
  state_->context.stop();
}

bool MainQueue::isCurrent() const {
  return state_->context.get_executor().running_in_this_thread();
}

void MainQueue::post(std::function<void()> block) {
  {
    std::lock_guard lock(state_->mutex);
    if (state_->stopped) return;
    state_->blocks.push_back(std::move(block));
  }
  boost::asio::post(state_->context, [state = state_.get()] { state->runNext(); });
}

bool MainQueue::runAndWait(std::function<void()> block) {
  if (isCurrent()) {
    block();
    return true;
  }
  bool ran = false;
  auto end = std::make_shared<std::promise<void>>();
  const auto ended = end->get_future();
  post([&block, &ran, end = std::move(end)] {
    block();
    ran = true;
    end->set_value();
  });
  ended.wait();  // also returns when the block was dropped, and the promise with it
  return ran;
}

void MainQueue::after(std::chrono::nanoseconds delay, std::function<void()> block) {
  auto timer = std::make_shared<boost::asio::steady_timer>(state_->context, delay);
  timer->async_wait([timer, block = std::move(block)](boost::system::error_code) { block(); });
}

boost::asio::io_context& MainQueue::context() {
  return state_->context;
}

}  // namespace kiv
