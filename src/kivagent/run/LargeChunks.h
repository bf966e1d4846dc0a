#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <stop_token>

namespace kiv {

// The memory that large chunks may take at a time, shared by all workers: each of them could hold 40 MB in each of
// three buffers. A worker waits for its part before it reads such a chunk, and has one at most.
class LargeChunks final {
 public:
  static constexpr uint64_t kSmallest = 4'000'000;

  class Part {
   public:
    Part(LargeChunks& all, uint64_t length, const std::stop_token& stop) : all_(all), length_(length) {
      std::unique_lock lock(all_.mutex_);
      all_.changed_.wait(lock, stop, [&] { return all_.taken_ == 0 || all_.taken_ + length_ <= kAllowance; });
      all_.taken_ += length_;
    }
    ~Part() {
      {
        const std::lock_guard lock(all_.mutex_);
        all_.taken_ -= length_;
      }
      all_.changed_.notify_all();
    }
    Part(const Part&) = delete;

   private:
    LargeChunks& all_;
    const uint64_t length_;
  };

 private:
  static constexpr uint64_t kAllowance = 128'000'000;
  std::mutex mutex_;  // guards taken_
  std::condition_variable_any changed_;
  uint64_t taken_ = 0;
};

}  // namespace kiv
