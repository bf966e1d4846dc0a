#pragma once

#include <chrono>
#include <thread>

namespace kiv {

// Time as the waits between attempts see it: it stands still while the computer sleeps. Tests bring their own.
class CloudClock {
 public:
  using Seconds = std::chrono::duration<double>;

  virtual ~CloudClock() = default;
  virtual Seconds now() const { return std::chrono::steady_clock::now().time_since_epoch(); }
  virtual void sleep(Seconds duration) { std::this_thread::sleep_for(duration); }
};

}  // namespace kiv
