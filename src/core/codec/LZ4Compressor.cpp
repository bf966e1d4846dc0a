/*
 * Puts a length field in front of raw LZ4 blocks and takes it off again, for byte vectors
 * allocated here and for buffers of the caller. Deflating checks the length, makes room for the
 * worst case and reports what was really written. Inflating holds the declared length against the
 * block's size before it takes memory, then demands exactly that many bytes. Inflating in place
 * does the same, but first moves the input out of the way of its own output.
 */
#include "core/codec/LZ4Compressor.h"

#include <lz4.h>

#include <climits>

#include "core/base/ZoLog.h"
#include "core/io/FieldIO.h"

namespace kiv {

static constexpr size_t kLengthField = 4;
// A block cannot hold more than this many times its size.
static constexpr uint64_t kHighestRatio = 255;

// Call checkLength first, since the size is cast to int. The bound is LZ4's worst case, a little
// more than the plaintext.
static size_t roomForDeflated(ByteView plaintext) {
  return kLengthField + static_cast<size_t>(LZ4_compressBound(static_cast<int>(plaintext.size())));
}

static const char* chars(ByteView bytes) {
  return reinterpret_cast<const char*>(bytes.data());
}
static char* chars(ByteSpan bytes) {
  return reinterpret_cast<char*>(bytes.data());
}

// `into` has the room that roomForDeflated asks for.
static Result<size_t> deflate(ByteView plaintext, ByteSpan into) {
  const int length = static_cast<int>(plaintext.size());
  const ByteSpan block = into.subspan(kLengthField);
  // `into` may be the whole rest of a large buffer, more than an int can express; hence the cap.
  const int blockLength = LZ4_compress_default(chars(plaintext), chars(block), length,
                                               static_cast<int>(std::min<size_t>(block.size(), INT_MAX)));
  if (blockLength <= 0) return fail(LZ4Compressor::errorDomain, -1, "LZ4_compress_default failed");
  // On a little-endian machine the swap gives the big-endian field: 900 is stored as 00 00 03 84.
  const uint32_t field = __builtin_bswap32(static_cast<uint32_t>(length));
  // Copied rather than assigned through a pointer, because `start` may leave the field unaligned.
  std::memcpy(into.data(), &field, kLengthField);
  return kLengthField + static_cast<size_t>(blockLength);
}

static Result<> checkLength(ByteView plaintext) {
  if (plaintext.size() > INT_MAX) return fail(LZ4Compressor::errorDomain, -1, "length larger than INT_MAX");
  return {};
}

Result<Bytes> LZ4Compressor::lz4Deflate(ByteView plaintext) {
  TRY(checkLength(plaintext));
  // LZ4 would write a block of one byte even for no input, but the format has nothing at all here.
  if (plaintext.empty()) return Bytes();
  Bytes compressed(roomForDeflated(plaintext));
  const size_t length = TRY(deflate(plaintext, compressed));
  compressed.resize(length);
  return compressed;
}

// The length returned counts from `start`, not from the beginning of the buffer.
Result<uint64_t> LZ4Compressor::lz4Deflate(ByteView plaintext, Buffer& into, uint64_t start) {
  TRY(checkLength(plaintext));
  if (plaintext.empty()) return 0;
  TRY(into.growToAtLeast(start + roomForDeflated(plaintext)));
  return deflate(plaintext, into.span().subspan(start));
}

// The plaintext's length as the compressed form says, which may be damaged.
static Result<size_t> declaredLength(ByteView compressed, uint64_t most = INT_MAX) {
  // The callers have dealt with empty input, so at least one byte of block must follow the length
  // field.
  if (compressed.size() <= kLengthField)
    return fail(LZ4Compressor::errorDomain, -1, "not enough bytes for an lz4-compressed buffer");
  uint32_t field;
  std::memcpy(&field, compressed.data(), kLengthField);
  const uint32_t length = __builtin_bswap32(field);
  const uint64_t blockLength = compressed.size() - kLengthField;
  // A block of 2 bytes may declare at most 510. The test of blockLength comes before the product,
  // which therefore cannot overflow, and it also allows the cast to int in inflate.
  if (length > std::min<uint64_t>(most, INT_MAX) || blockLength > INT_MAX || length > blockLength * kHighestRatio)
    return fail(LZ4Compressor::errorDomain, -1,
                fmt::format("invalid size for LZ4-compressed {}-byte data chunk: {}", compressed.size(), length));
  return length;
}

// `into` must be exactly as long as the declared length: its size is both the limit for LZ4 and
// the result expected from it.
static Result<> inflate(ByteView compressed, ByteSpan into) {
  const ByteView block = compressed.subspan(kLengthField);
  const int expected = static_cast<int>(into.size());
  const int length = LZ4_decompress_safe(chars(block), chars(into), static_cast<int>(block.size()), expected);
  // A damaged block gives a negative number and one that holds too little a smaller number, so one
  // comparison catches both.
  if (length == expected) return {};
  LOG_ERROR("LZ4_decompress error: decompress of {} bytes returned {} (expected {})", compressed.size(), length,
            expected);
  return fail(LZ4Compressor::errorDomain, -1, "LZ4 decompress failed");
}

Result<Bytes> LZ4Compressor::lz4Inflate(ByteView compressed) {
  if (compressed.empty()) return Bytes();
  const size_t length = TRY(declaredLength(compressed));
  Bytes plaintext(length);
  TRY(inflate(compressed, plaintext));
  return plaintext;
}

Result<uint64_t> LZ4Compressor::lz4Inflate(ByteView compressed, Buffer& into, uint64_t most) {
  if (compressed.empty()) return 0;
  const size_t length = TRY(declaredLength(compressed, most));
  TRY(into.growToAtLeast(length));
  // Only `length` bytes are offered, even if the buffer has more, so that a block holding more
  // than it declares fails.
  TRY(inflate(compressed, into.span().first(length)));
  return length;
}

// `compressed` must lie within `buffer`. When inflating fails, the compressed data may already be
// partly overwritten.
Result<uint64_t> LZ4Compressor::lz4InflateInPlace(ByteView compressed, Buffer& buffer, uint64_t most) {
  if (compressed.empty()) return 0;
  const size_t length = TRY(declaredLength(compressed, most));
  // The compressed block is moved to the buffer's end, so that the plaintext, written from the start, never overtakes
  // the part still to be read. Incompressible data is up to one byte in 255 longer than its plaintext: hence the room.
  const size_t start = static_cast<size_t>(compressed.data() - buffer.bytes());
  // For 1,000 bytes of plaintext the end is at least 1000 + 7 + 64 = 1071. The second value covers
  // data that already ends further back, so the block moves towards the end or stays.
  const size_t end = std::max(length + length / 128 + 64, start + compressed.size());
  // Growing may move the memory, so from here on the data is found by `start`, and only the size
  // of `compressed` is used.
  TRY(buffer.growToAtLeast(end));
  const ByteSpan moved = buffer.span().first(end).last(compressed.size());
  // The old and new places may overlap, which memcpy does not allow.
  std::memmove(moved.data(), buffer.bytes() + start, moved.size());
  TRY(inflate(moved, buffer.span().first(length)));
  return length;
}

}  // namespace kiv
