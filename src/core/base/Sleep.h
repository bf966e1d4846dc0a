#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace kiv {

// Sleeps until `end`; false when asked to stop before. If `end` is a Date, time that the computer spends asleep counts.
template <class Clock, class Duration>
bool sleepUntil(std::stop_token stop, std::chrono::time_point<Clock, Duration> end) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any never;
  never.wait_until(lock, stop, end, [] { return false; });
  return !stop.stop_requested();
}

}  // namespace kiv
