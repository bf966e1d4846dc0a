/*
 * Runs the gzip and LZ4 codecs through one table of function pointers, so that a single test body
 * serves both. Fixed hex streams of a known text show that data from elsewhere can be read, and
 * round trips show that deflating and inflating agree. The remaining tests concern LZ4 alone: its
 * exact bytes, inflating within one buffer, and length fields that do not fit the block.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {
namespace {

Bytes fromHex(std::string_view hex) {
  Bytes bytes;
  for (size_t i = 0; i < hex.size(); i += 2)
    bytes.push_back(static_cast<uint8_t>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
  return bytes;
}

// 20 lines of 45 bytes make 900 bytes, or 0x384: the length field that opens kLZ4.
Bytes fox() {
  std::string text;
  for (int i = 0; i < 20; i++) text += "The quick brown fox jumps over the lazy dog.\n";
  return Bytes(text.begin(), text.end());
}

// The text above in all three forms, made by an independent program.
constexpr std::string_view kLZ4 =
    "00000384ff1e54686520717569636b2062726f776e20666f78206a756d7073206f76657220746865206c617a7920646f672e"
    "0a2d00ffffff4250646f672e0a";
constexpr std::string_view kZlib =
    "789c0bc94855282ccd4cce56482aca2fcf5348cbaf50c82acd2d2856c82f4b2d5228014ae72456552aa4e4a7eb71858c2a1e"
    "553caa98da8a0166fc4164";
constexpr std::string_view kGZip =
    "1f8b08000000000002ff0bc94855282ccd4cce56482aca2fcf5348cbaf50c82acd2d2856c82f4b2d5228014ae72456552aa4"
    "e4a7eb71858c2a1e553caa98da8a01c50dd05684030000";

// The pointer types choose between the overloads of gzipInflate and lz4Inflate. A function pointer
// carries no default arguments, so `most` has to be given in each call.
struct Form {
  Result<Bytes> (*deflate)(ByteView);
  Result<Bytes> (*inflate)(ByteView);
  Result<uint64_t> (*inflateInto)(ByteView, Buffer&, uint64_t most);
};
constexpr Form kGZipForm{gzipDeflate, gzipInflate, gzipInflate};
constexpr Form kLZ4Form{LZ4Compressor::lz4Deflate, LZ4Compressor::lz4Inflate, LZ4Compressor::lz4Inflate};

TEST(Compression, ReadsWhatOthersWrote) {
  Buffer buffer("test");
  const std::pair<Form, std::string_view> cases[] = {{kLZ4Form, kLZ4}, {kGZipForm, kZlib}, {kGZipForm, kGZip}};
  for (const auto& [form, hex] : cases) {
    const Bytes compressed = fromHex(hex);
    EXPECT_EQ(form.inflate(compressed).value(), fox());
    EXPECT_TRUE(std::ranges::equal(buffer.first(form.inflateInto(compressed, buffer, fox().size()).value()), fox()));
    // A limit of 899 must refuse the 900 bytes.
    EXPECT_FALSE(form.inflateInto(compressed, buffer, fox().size() - 1));
    // Nine bytes are more than gzip's trailer of eight, so the cut reaches into the deflated data
    // itself.
    EXPECT_FALSE(form.inflate(ByteView(compressed).first(compressed.size() - 9)));
  }
}

TEST(Compression, GoesBothWaysAndGrowsTheBuffer) {
  // One byte more than a step, so that a single step of buffer cannot hold the result.
  const Bytes zeros(Buffer::kStep + 1);
  for (const auto& [deflate, inflate, inflateInto] : {kGZipForm, kLZ4Form}) {
    Buffer buffer("test");
    const Bytes compressed = deflate(zeros).value();
    // Both codecs lower this limit to INT_MAX before they use it, so gzip's `most + 1` does not
    // wrap to 0.
    EXPECT_TRUE(std::ranges::equal(buffer.first(inflateInto(compressed, buffer, UINT64_MAX).value()), zeros));
    EXPECT_EQ(inflate(deflate(fox()).value()).value(), fox());
    EXPECT_TRUE(deflate({}).value().empty());
    EXPECT_TRUE(inflate({}).value().empty());
  }
}

// Catches what a round trip would hide: a different but equally valid block for the same text.
TEST(LZ4Compressor, SameBytesAsEver) {
  Buffer buffer("test");
  EXPECT_EQ(LZ4Compressor::lz4Deflate(fox()).value(), fromHex(kLZ4));
  const uint64_t length = LZ4Compressor::lz4Deflate(fox(), buffer).value();
  EXPECT_TRUE(std::ranges::equal(buffer.first(length), fromHex(kLZ4)));
}

TEST(LZ4Compressor, InflatesInPlace) {
  std::minstd_rand random(1);
  Buffer buffer("test");
  for (const size_t length : {0, 1, 300, 70'000, 3'000'000})
    for (int mix = 0; mix < 30; ++mix) {  // stretches that can be compressed, mixed with others that can't
      Bytes plaintext;
      while (plaintext.size() < length) {
        // Mix 0 is noise throughout, mix 1 is all 'x', and the others toss a coin for each
        // stretch.
        const bool isNoise = mix == 0 || (mix > 1 && random() % 2);
        for (size_t left = std::min<size_t>(length - plaintext.size(), random() % length + 1); left > 0; --left)
          plaintext.push_back(isNoise ? static_cast<uint8_t>(random() >> 8) : 'x');
      }
      const Bytes compressed = LZ4Compressor::lz4Deflate(plaintext).value();
      // Starts from 0 to 199 make the block move from different, also unaligned, places.
      const size_t start = random() % 200;
      std::ranges::copy(compressed, buffer.bytes() + start);
      // The view must point into the buffer itself, because lz4InflateInPlace finds the start by
      // subtracting pointers.
      const auto inflated =
          LZ4Compressor::lz4InflateInPlace(buffer.first(start + compressed.size()).subspan(start), buffer);
      ASSERT_TRUE(inflated && std::ranges::equal(buffer.first(*inflated), plaintext)) << length << " " << mix;
    }
}

TEST(LZ4Compressor, RefusesWrongLengthsWithoutMemoryForThem) {
  Buffer buffer("test");
  const std::string_view cases[] = {
      "00000384",      // no block
      "000003840a",    // the block ends early
      "000000021061",  // the block holds less than declared
      "000000001061",  // the block holds more than declared
      "7fffffff1061",  // declares far more than two bytes can hold
      "800000001061",
  };
  for (std::string_view hex : cases) {
    EXPECT_EQ(LZ4Compressor::lz4Inflate(fromHex(hex)).error().code(), -1) << hex;
    EXPECT_FALSE(LZ4Compressor::lz4Inflate(fromHex(hex), buffer)) << hex;
  }
  // Lengths of 2^31 - 1 and 2^31 were refused before the buffer grew for them.
  EXPECT_EQ(buffer.bufferSize(), Buffer::kStep);
  // The same two-byte block is right for a length of 1: its token 10 announces one literal, and 61
  // is 'a'.
  EXPECT_EQ(LZ4Compressor::lz4Inflate(fromHex("000000011061")).value(), Bytes{'a'});
}

}  // namespace
}  // namespace kiv
