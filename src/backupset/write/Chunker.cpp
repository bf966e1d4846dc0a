#include "backupset/write/Chunker.h"

#include <algorithm>
#include <cstring>

namespace kiv {

namespace {

// Chunks of one size.
class BlockChunker final : public Chunker {
 public:
  using Chunker::Chunker;

  std::string_view chunkerName() const override { return "BlockChunker"; }

  Result<uint64_t> readChunkIntoBuffer(Buffer& buffer) override {
    const uint64_t length = std::min(maxChunkSize_, fileSize_ - chunkedBytes_);
    TRY(buffer.growToAtLeast(length));
    TRY(stream_.readExactly(buffer.span().first(length)));
    chunkedBytes_ += length;
    return length;
  }
};

// Cuts where a checksum of the last `window` bytes meets a condition, so that bytes inserted into a file change only
// the chunks around them.
struct Rolling {
  std::string_view name;
  uint32_t window;
  uint32_t mask, boundary;  // a chunk may end where (s2 & mask) == boundary
  uint64_t minimum, maximum;
  uint64_t wholeFile;  // files up to this size are one chunk
};
constexpr Rolling kChunkerV1 = {"ChunkerV1", 1024, 0x1FFFFF, 0x1FFFFF, 1, 5'000'000, 2'499'999};
constexpr Rolling kRollingChecksum = {"RollingChecksumChunker", 8192, 0xFFFFFF, 0, 1'000'001, 15'000'000, 999'999};

template <const Rolling& kRule>
class RollingChecksumChunker final : public Chunker {
 public:
  RollingChecksumChunker(InputStream& inputStream, uint64_t fileSize) : Chunker(inputStream, fileSize, kRule.maximum) {}

  std::string_view chunkerName() const override { return kRule.name; }

  Result<uint64_t> readChunkIntoBuffer(Buffer& buffer) override {
    const uint64_t left = fileSize_ - chunkedBytes_;
    const uint64_t longest = std::min(kRule.maximum, left);
    TRY(buffer.growToAtLeast(longest));
    uint8_t* chunk = buffer.bytes();
    if (chunkedBytes_ == 0 && left <= kRule.wholeFile) {
      TRY(stream_.readExactly(ByteSpan(chunk, left)));
      return chunkedBytes_ = left;
    }

    uint64_t filled = ahead_.size();
    std::ranges::copy(ahead_, chunk);
    uint64_t length = 0;
    for (bool atBoundary = false; !atBoundary && length < longest;) {
      if (length == filled) {
        const ByteSpan block(chunk + filled, std::min(kBlock, longest - filled));
        const size_t count = TRY(stream_.read(block));
        if (count == 0) return fail(stream_.readByte().error());  // the stream's own error for its end
        filled += count;
      }
      atBoundary = scan(chunk, length, filled);
    }
    ahead_.assign(chunk + length, chunk + filled);
    remember(ByteView(chunk, length));
    chunkedBytes_ += length;
    return length;
  }

 private:
  static constexpr uint64_t kBlock = 1 << 20;
  static constexpr uint32_t kWindow = kRule.window;

  // Extends the chunk to the next boundary and returns true, or to the last byte at hand.
  bool scan(const uint8_t* chunk, uint64_t& length, uint64_t filled) {
    while (length < filled) {
      // The bytes that leave the window are those of the chunk before, then this chunk's own.
      const bool isStart = length < kWindow;
      const uint8_t* leaving = isStart ? before_.data() + length : chunk + length - kWindow;
      const uint64_t count = (isStart ? std::min<uint64_t>(kWindow, filled) : filled) - length;
      const uint8_t* entering = chunk + length;
      uint32_t s1 = s1_, s2 = s2_;
      uint64_t i = 0;
      bool atBoundary = false;
      while (i < count && !atBoundary) {
        s1 += entering[i] - leaving[i];
        s2 += s1 - kWindow * (leaving[i] + 31u);
        i++;
        atBoundary = (s2 & kRule.mask) == kRule.boundary && length + i >= kRule.minimum;
      }
      s1_ = s1;
      s2_ = s2;
      length += i;
      if (atBoundary) return true;
    }
    return false;
  }

  void remember(ByteView chunk) {
    const size_t count = std::min<size_t>(chunk.size(), kWindow);
    std::memmove(before_.data(), before_.data() + count, kWindow - count);
    std::ranges::copy(chunk.last(count), before_.end() - count);
  }

  uint32_t s1_ = kWindow * 31;
  uint32_t s2_ = kWindow * (kWindow - 1) * 31;
  std::array<uint8_t, kWindow> before_{};  // the last bytes before the chunk
  Bytes ahead_;                            // read, and not yet in a chunk
};

}  // namespace

std::unique_ptr<Chunker> ChunkerFactory::chunkerForInputStream(InputStream& inputStream, int32_t chunkerVersion,
                                                               const Provider& provider, uint64_t fileSize) {
  if (provider.needsSmallChunks) chunkerVersion = 1;
  if (chunkerVersion == 3) return std::make_unique<BlockChunker>(inputStream, fileSize, 40'000'000);
  if (chunkerVersion == 2) {
    if (fileSize < 100'000'000) return std::make_unique<BlockChunker>(inputStream, fileSize, 50'000'000);
    return std::make_unique<RollingChecksumChunker<kRollingChecksum>>(inputStream, fileSize);
  }
  return std::make_unique<RollingChecksumChunker<kChunkerV1>>(inputStream, fileSize);
}

}  // namespace kiv
