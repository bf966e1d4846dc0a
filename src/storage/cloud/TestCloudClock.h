#pragma once

#include <mutex>

#include "storage/cloud/CloudClock.h"

namespace kiv {

// A clock whose waits take no time, and are counted.
class TestCloudClock final : public CloudClock {
 public:
  Seconds now() const override {
    const std::lock_guard lock(mutex_);
    return slept_;
  }
  void sleep(Seconds duration) override {
    const std::lock_guard lock(mutex_);
    slept_ += duration;
  }

 private:
  mutable std::mutex mutex_;
  Seconds slept_{0};
};

}  // namespace kiv
