/*
 * Cuts generated bytes with the chunkers that the factory picks and compares the chunk lengths
 * with expected ones. For the rolling checksum, these come from a second, plain implementation:
 * cutByDefinition rolls one byte at a time and has no blocks or read-ahead, so a slip in the
 * chunker's handling of them shows as a difference. For each chunk, cut also compares the bytes in
 * the buffer with the source.
 */
#include "backupset/write/Chunker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace kiv {
namespace {

// Gives few bytes at a time or many, and can claim to have more than it has.
class TestStream final : public InputStream {
 public:
  explicit TestStream(ByteView bytes) : rest_(bytes) {}
  Result<size_t> read(ByteSpan into) override {
    // The third limit runs through 1, 100'004, 200'007 and so on up to 600'019, then starts again
    // at 1, so reads end at odd places within a chunk. Once the bytes are used up the count is 0,
    // which means the end of the stream.
    const size_t count = std::min({into.size(), rest_.size(), size_t{1 + reads_++ % 7 * 100'003}});
    std::ranges::copy(rest_.first(count), into.begin());
    rest_ = rest_.subspan(count);
    return count;
  }
  std::string description() const override { return "test"; }

 private:
  ByteView rest_;
  size_t reads_ = 0;
};

// The checksum as it is defined: byte by byte, over a ring.
struct Checksum {
  explicit Checksum(uint32_t window) : window(window), ring(window), s1(window * 31), s2(window * (window - 1) * 31) {}
  void roll(uint8_t byte) {
    const uint8_t dropped = ring[position];
    s1 += byte - dropped;
    // The sums wrap modulo 2^32, which does no harm, as only the low bits are compared with a
    // boundary.
    s2 += s1 - window * (dropped + 31u);
    ring[position] = byte;
    position = (position + 1) % window;
  }
  uint32_t window;
  Bytes ring;
  uint32_t s1, s2, position = 0;
};

std::vector<uint64_t> cut(ByteView bytes, int32_t chunkerVersion, std::string_view providerType = "") {
  TestStream stream(bytes);
  const auto chunker =
      ChunkerFactory::chunkerForInputStream(stream, chunkerVersion, Provider::ofType(providerType), bytes.size());
  Buffer buffer("test");
  std::vector<uint64_t> lengths;
  ByteView rest = bytes;
  while (chunker->hasMoreChunks()) {
    const auto length = chunker->readChunkIntoBuffer(buffer);
    if (!length || !std::ranges::equal(buffer.first(*length), rest.first(*length))) {
      ADD_FAILURE() << "chunk " << lengths.size();
      break;
    }
    rest = rest.subspan(*length);
    lengths.push_back(*length);
  }
  return lengths;
}

// The checksum runs on across cuts and is not reset. Small files that the chunker keeps whole are
// not modelled, so the bytes must be more than that limit.
std::vector<uint64_t> cutByDefinition(ByteView bytes, uint32_t window, uint32_t mask, uint32_t boundary,
                                      uint64_t minimum, uint64_t maximum) {
  Checksum checksum(window);
  std::vector<uint64_t> lengths;
  uint64_t length = 0;
  for (const uint8_t byte : bytes) {
    checksum.roll(byte);
    length++;
    if (length == maximum || ((checksum.s2 & mask) == boundary && length >= minimum))
      lengths.push_back(std::exchange(length, 0));
  }
  if (length > 0) lengths.push_back(length);
  return lengths;
}

Bytes randomBytes(size_t size) {
  Bytes bytes(size);
  std::mt19937_64 random(1);
  for (size_t i = 0; i + 8 <= size; i += 8) {
    const uint64_t value = random();
    std::memcpy(&bytes[i], &value, 8);
  }
  return bytes;
}

TEST(Chunker, BlocksOfOneSize) {
  // One byte below the 100'000'000 at which version 2 changes from blocks to the rolling checksum.
  const Bytes bytes = randomBytes(99'999'999);
  const ByteView view = bytes;
  using Lengths = std::vector<uint64_t>;
  EXPECT_EQ(cut(view, 2), (Lengths{50'000'000, 49'999'999}));
  EXPECT_EQ(cut(view.first(85'000'000), 3), (Lengths{40'000'000, 40'000'000, 5'000'000}));
  EXPECT_EQ(cut({}, 3), Lengths());
  EXPECT_EQ(cut(view.first(2'499'999), 1), Lengths{2'499'999});
}

TEST(Chunker, RollingChecksumCutsWhereItIsDefinedTo) {
  const Bytes bytes = randomBytes(150'000'000);
  const auto lengths = cut(bytes, 2);
  EXPECT_EQ(lengths, cutByDefinition(bytes, 8192, 0xFFFFFF, 0, 1'000'001, 15'000'000));
  // Cuts at the maximum alone would give ten chunks of exactly 15'000'000, so a shorter one proves
  // that a boundary was found.
  EXPECT_TRUE(std::ranges::any_of(lengths, [](uint64_t length) { return length < 15'000'000; }));
}

TEST(Chunker, V1CutsWhereItIsDefinedTo) {
  Bytes bytes = randomBytes(30'000'000);
  // Let two boundaries lie closer together than the window is long: choose the bytes that lead to the second.
  constexpr uint32_t kMask = 0x1FFFFF, kNear = 300;
  const size_t first = cutByDefinition(bytes, 1024, kMask, kMask, 1, 5'000'000)[0];
  Checksum checksum(1024);
  for (size_t i = 0; i < first; i++) checksum.roll(bytes[i]);
  Checksum withZeros = checksum;
  for (uint32_t i = 0; i < kNear; i++) withZeros.roll(0);
  // A boundary needs the low 21 bits of s2 all set; this is what they lack after 300 zero bytes.
  uint32_t missing = (kMask - withZeros.s2) & kMask;
  for (uint32_t i = 0; i < kNear; i++) {
    // A byte's value enters s1 once and is then added to s2 at its own step and each later one:
    // 300 times for the first byte, once for the last. If 1'000'000 is missing, the first byte
    // becomes 255 and leaves 923'500. The last weight of 1 lets the rest come out at exactly 0.
    const uint32_t weight = kNear - i;
    bytes[first + i] = static_cast<uint8_t>(std::min(255u, missing / weight));
    missing -= bytes[first + i] * weight;
  }

  const auto lengths = cut(bytes, 3, "onedrive");  // this provider ignores the chunker version
  EXPECT_EQ(lengths, cutByDefinition(bytes, 1024, kMask, kMask, 1, 5'000'000));
  EXPECT_EQ(lengths[1], kNear);
  EXPECT_EQ(cut(bytes, 3, "sharepoint"), lengths);
}

TEST(Chunker, ShrunkenFileEndsWithTheStreamsError) {
  const Bytes bytes = randomBytes(6'000'000);
  for (const int32_t version : {1, 3}) {
    TestStream stream(bytes);
    // The stream holds half of the promised size. Version 3 asks for all 12'000'000 bytes at once,
    // while version 1 reads in blocks and may return chunks before it meets the end.
    const auto chunker = ChunkerFactory::chunkerForInputStream(stream, version, Provider(), 12'000'000);
    Buffer buffer("test");
    Result<uint64_t> length = 0;
    while (length && chunker->hasMoreChunks()) length = chunker->readChunkIntoBuffer(buffer);
    ASSERT_FALSE(length);
    EXPECT_EQ(length.error().code(), -4);
  }
}

}  // namespace
}  // namespace kiv
