#pragma once

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>
#include <vector>

namespace kiv {

// What the workers of a job have still to do, newest item first: folders are walked depth first, so that the stack
// stays small. Any thread.
//
// Workers may have a stack each. A worker without work takes the oldest item of another's stack. This keeps each worker
// in a part of its own, so that what is stored close together is needed by one worker only.
template <class Item>
class WorkStack final {
 public:
  explicit WorkStack(size_t count = 1) : stacks_(count) {}

  void push(Item item) {
    {
      const std::lock_guard lock(mutex_);
      stacks_[0].push_back(std::move(item));
    }
    changed_.notify_one();
  }
  void push(std::vector<Item> items, size_t worker = 0) {  // the last one comes first
    {
      const std::lock_guard lock(mutex_);
      Stack& stack = stacks_[worker];
      stack.insert(stack.end(), std::move_iterator(items.begin()), std::move_iterator(items.end()));
    }
    changed_.notify_all();
  }
  // Adds an item for a worker that has nothing else to do.
  void pushLast(Item item) {
    {
      const std::lock_guard lock(mutex_);
      stacks_[0].push_front(std::move(item));
    }
    changed_.notify_one();
  }

  // Waits until there is an item. Answers nothing once the stop is requested or all work is done.
  std::optional<Item> pop(const std::stop_token& stop, size_t worker = 0) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, stop, [&] { return isFinished_ || !std::ranges::all_of(stacks_, &Stack::empty); });
    // Items stay after a stop, because the work may go on.
    if (stop.stop_requested() || isFinished_) return std::nullopt;
    if (Stack& own = stacks_[worker]; !own.empty()) {
      std::optional<Item> item(std::move(own.back()));
      own.pop_back();
      return item;
    }
    Stack& other = *std::ranges::find_if_not(stacks_, &Stack::empty);
    std::optional<Item> item(std::move(other.front()));
    other.pop_front();
    return item;
  }

  // Says that all work is done: whoever waits for an item, now or later, gets nothing.
  void finish() {
    {
      const std::lock_guard lock(mutex_);
      isFinished_ = true;
    }
    changed_.notify_all();
    finished_.notify_all();
  }
  // Also returns when the time is over or the stop is requested. Answers whether all work is done.
  template <class Duration>
  bool waitUntilFinished(const std::stop_token& stop, Duration time) {
    std::unique_lock lock(mutex_);
    return finished_.wait_for(lock, stop, time, [&] { return isFinished_; });
  }

 private:
  using Stack = std::deque<Item>;

  std::mutex mutex_;  // guards stacks_ and isFinished_
  std::vector<Stack> stacks_;
  bool isFinished_ = false;
  std::condition_variable_any changed_, finished_;
};

}  // namespace kiv
