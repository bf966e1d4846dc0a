#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <stop_token>

namespace kiv {

// What a writer and its callers may hold in memory at a time, beyond their small change: the buffers of large chunks,
// and full packs that are not stored yet. Without it, each worker could hold a chunk of 40 MB twice, and each folder
// several packs of that size. Any thread.
class MemoryAllowance final {
 public:
  // Chunks up to this length need not ask.
  static constexpr uint64_t kSmallChunk = 2'000'000;

  // For the length of its life, room for a chunk as it is and as it is stored. Waits for it, or for the stop. A thread
  // has one at most.
  class Chunk {
   public:
    Chunk(MemoryAllowance& all, uint64_t length, const std::stop_token& stop) : all_(all), bytes_(2 * length) {
      std::unique_lock lock(all_.mutex_);
      // Packs that can't be stored must not hold up the last chunk, whose own upload tells why.
      all_.changed_.wait(lock, stop, [&] {
        return all_.chunkBytes_ == 0 || all_.chunkBytes_ + all_.packBytes_ + bytes_ <= kMostBytes;
      });
      all_.chunkBytes_ += bytes_;
    }
    ~Chunk() { all_.giveBack(all_.chunkBytes_, bytes_); }
    Chunk(const Chunk&) = delete;

   private:
    MemoryAllowance& all_;
    const uint64_t bytes_;
  };

  // Packs never wait here: their writers look whether there is room, and else see to it that one is stored.
  bool hasRoomForPack() const {
    const std::lock_guard lock(mutex_);
    return packBytes_ < kMostPackBytes;
  }
  void packIsFull(uint64_t bytes) {
    const std::lock_guard lock(mutex_);
    packBytes_ += bytes;
  }
  void packIsStored(uint64_t bytes) { giveBack(packBytes_, bytes); }

 private:
  static constexpr uint64_t kMostBytes = 240'000'000, kMostPackBytes = 80'000'000;

  void giveBack(uint64_t& held, uint64_t bytes) {
    {
      const std::lock_guard lock(mutex_);
      held -= bytes;
    }
    changed_.notify_all();
  }

  mutable std::mutex mutex_;  // guards the two below
  std::condition_variable_any changed_;
  uint64_t chunkBytes_ = 0, packBytes_ = 0;
};

}  // namespace kiv
