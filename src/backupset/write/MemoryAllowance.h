#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stop_token>
#include <utility>
#include <vector>

#include "core/base/WithinMemory.h"
#include "core/io/Buffer.h"

namespace kiv {

// Limits what a writer and its callers hold in memory at a time: the buffers of large chunks, and full packs that are
// not stored yet. Without a limit, each worker could hold a chunk of 40 MB twice, and each folder several packs of that
// size. On a small computer, each may hold less while several writers have large chunks. Any thread may use it.
class MemoryAllowance final {
 public:
  ~MemoryAllowance() {
    if (chunkBytes_ != 0) --writersWithChunks_;  // there was no memory for a chunk
  }

  // Chunks up to this length need no allowance.
  static constexpr uint64_t kSmallChunk = 2'000'000;

  // While this object lives, a worker's plaintext and compressed buffers have memory for one large chunk. The
  // constructor waits until there is room, or for the stop. A thread has one such object at most.
  class Chunk {
   public:
    Chunk(MemoryAllowance& all, BufferSet& buffers, uint64_t length, const std::stop_token& stop)
        : all_(all), buffers_(buffers), length_(length) {
      std::unique_lock lock(all_.mutex_);
      // The only chunk need not wait: packs that can't be stored would hold it up, and its own upload will tell why.
      all_.changed_.wait(lock, stop, [&] { return all_.chunkBytes_ == 0 || all_.hasRoomFor(2 * length_); });
      plaintext_ = all_.takeBuffer(length_);
      compressed_ = all_.takeBuffer(length_);
      buffers_.plaintextBuffer.swap(*plaintext_);
      buffers_.compressedBuffer.swap(*compressed_);
    }
    ~Chunk() {
      plaintextIsDone();
      buffers_.compressedBuffer.swap(*compressed_);
      all_.giveBack(std::move(compressed_), length_);
    }
    Chunk(const Chunk&) = delete;

    // From here on, only the stored form of the chunk is needed.
    void plaintextIsDone() {
      if (!plaintext_) return;
      buffers_.plaintextBuffer.swap(*plaintext_);
      all_.giveBack(std::move(plaintext_), length_);
    }

   private:
    MemoryAllowance& all_;
    BufferSet& buffers_;
    const uint64_t length_;
    std::unique_ptr<Buffer> plaintext_, compressed_;  // meanwhile, these hold the worker's own memory
  };

  // Packs never wait here: when there is no room, their writer first has another pack stored.
  bool hasRoomForPack() const {
    const std::lock_guard lock(mutex_);
    return packBytes_ < kMostPackBytes;
  }
  void packIsFull(uint64_t bytes) {
    const std::lock_guard lock(mutex_);
    packBytes_ += bytes;
  }
  void packIsStored(uint64_t bytes) {
    {
      const std::lock_guard lock(mutex_);
      packBytes_ -= bytes;
    }
    changed_.notify_all();
  }

 private:
  static constexpr uint64_t kMostBytes = 200'000'000, kMostPackBytes = 60'000'000;
  struct Spare {
    std::unique_ptr<Buffer> buffer;
    uint64_t length;  // how much of the buffer was in use
  };

  // These two are called with the lock held.
  bool hasRoomFor(uint64_t bytes) const {
    const uint64_t share = mostMemory() / 2 / writersWithChunks_;
    return chunkBytes_ + packBytes_ + bytes <= std::clamp(share, kMostBytes / 2, kMostBytes);
  }
  std::unique_ptr<Buffer> takeBuffer(uint64_t length) {
    if (chunkBytes_ == 0) ++writersWithChunks_;
    chunkBytes_ += length;
    std::unique_ptr<Buffer> buffer;
    if (!spares_.empty()) {
      buffer = std::move(spares_.back().buffer);
      buffer->release(length);
      spares_.pop_back();
    }
    uint64_t spareBytes = 0;
    for (const Spare& spare : spares_) spareBytes += spare.length;
    if (!hasRoomFor(spareBytes)) spares_.clear();
    return buffer ? std::move(buffer) : std::make_unique<Buffer>("chunk");
  }

  void giveBack(std::unique_ptr<Buffer> buffer, uint64_t length) {
    {
      const std::lock_guard lock(mutex_);
      chunkBytes_ -= length;
      spares_.push_back({std::move(buffer), length});
      if (chunkBytes_ == 0) {
        --writersWithChunks_;
        spares_.clear();
      }
    }
    changed_.notify_all();
  }

  static inline std::atomic<uint64_t> writersWithChunks_ = 0;
  mutable std::mutex mutex_;  // guards all below
  std::condition_variable_any changed_;
  uint64_t chunkBytes_ = 0, packBytes_ = 0;
  // The system takes longer to provide fresh memory than a chunk takes to be compressed. So buffers are handed on from
  // chunk to chunk, until no chunk is left.
  std::vector<Spare> spares_;
};

}  // namespace kiv
