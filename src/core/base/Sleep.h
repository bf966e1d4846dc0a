#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace kiv {

// Sleeps until then, or until it is asked to stop. False when it is. With a date, what the computer sleeps counts.
template <class Clock, class Duration>
bool sleepUntil(std::stop_token stop, std::chrono::time_point<Clock, Duration> end) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any never;
  never.wait_until(lock, stop, end, [] { return false; });
  return !stop.stop_requested();
}

}  // namespace kiv
