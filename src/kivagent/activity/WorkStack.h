#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>
#include <vector>

namespace kiv {

// What the workers of a job have still to do. The newest comes first: so folders are walked depth first, and there is
// never much. Any thread.
template <class Item>
class WorkStack final {
 public:
  void push(Item item) {
    {
      const std::lock_guard lock(mutex_);
      items_.push_back(std::move(item));
    }
    changed_.notify_one();
  }
  void push(std::vector<Item> items) {  // the last one comes first
    {
      const std::lock_guard lock(mutex_);
      items_.insert(items_.end(), std::move_iterator(items.begin()), std::move_iterator(items.end()));
    }
    changed_.notify_all();
  }
  // For whoever finds nothing else to do.
  void pushLast(Item item) {
    {
      const std::lock_guard lock(mutex_);
      items_.push_front(std::move(item));
    }
    changed_.notify_one();
  }

  // Waits until there is an item. Answers nothing once the stop is requested or all work is done.
  std::optional<Item> pop(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, stop, [&] { return isFinished_ || !items_.empty(); });
    if (stop.stop_requested() || items_.empty()) return std::nullopt;
    std::optional<Item> item(std::move(items_.back()));
    items_.pop_back();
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
  std::mutex mutex_;  // guards the two below
  std::deque<Item> items_;
  bool isFinished_ = false;
  std::condition_variable_any changed_, finished_;
};

}  // namespace kiv
