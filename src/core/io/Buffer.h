#pragma once

#include <climits>
#include <memory>
#include <string>
#include <utility>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// A large reusable byte area in which objects are packed, compressed and encrypted. It starts at 50,200,000 zero bytes
// and grows by as much, up to 1,957,800,000. Parts that were never written take no memory. No lock: one thread at a
// time.
class Buffer {
 public:
  static constexpr uint64_t kStep = 50'200'000;

  explicit Buffer(std::string description);
  ~Buffer();
  Buffer(const Buffer&) = delete;

  uint8_t* bytes() { return bytes_; }
  const uint8_t* bytes() const { return bytes_; }
  uint64_t bufferSize() const { return size_; }
  ByteSpan span() { return {bytes_, size_}; }
  ByteView first(uint64_t length) const { return {bytes_, length}; }

  void swap(Buffer& other) {
    std::swap(bytes_, other.bytes_);
    std::swap(size_, other.size_);
  }

  Result<> grow();  // moves the bytes
  Result<> growToAtLeast(uint64_t size);

  // Gives the memory above `keep` bytes back to the system; the size stays, and what was there reads as zeros.
  // For a buffer that saw one large object and now serves small ones.
  void release(uint64_t keep = 0);

 private:
  std::string description_;
  uint8_t* bytes_ = nullptr;
  uint64_t size_ = 0;
};

// The buffers of one worker.
struct BufferSet {
  explicit BufferSet(const std::string& description);
  void release(uint64_t keep);  // the same for each buffer

  Buffer plaintextBuffer;
  Buffer compressedBuffer;
  Buffer encryptedCompressedBuffer;
  uint64_t longestPlaintext = INT_MAX;  // an object that would unpack to more is refused
  // Made by the writer of a backup set when it first reads an object back.
  std::unique_ptr<BufferSet> validationBufferSet;
};

}  // namespace kiv
