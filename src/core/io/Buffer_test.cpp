#include "core/io/Buffer.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace kiv {
namespace {

bool isZero(ByteView bytes) {
  return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

TEST(Buffer, GrowsInStepsAndKeepsItsBytes) {
  Buffer buffer("test");
  ASSERT_EQ(buffer.bufferSize(), 50'200'000);
  EXPECT_TRUE(isZero(buffer.span()));
  buffer.span().back() = 7;

  ASSERT_TRUE(buffer.growToAtLeast(50'200'000));
  EXPECT_EQ(buffer.bufferSize(), 50'200'000);
  ASSERT_TRUE(buffer.growToAtLeast(100'400'001));
  ASSERT_EQ(buffer.bufferSize(), 150'600'000);
  EXPECT_EQ(buffer.bytes()[50'199'999], 7);
  EXPECT_TRUE(isZero(buffer.span().subspan(50'200'000)));

  auto refused = buffer.growToAtLeast(1'957'800'001);
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().isErrorWithDomain("BufferErrorDomain", -1));
  EXPECT_EQ(refused.error().description(), "attempt to increase buffer beyond maximum size 2000000000");
  EXPECT_EQ(buffer.bufferSize(), 1'957'800'000);
}

TEST(Buffer, ReleaseKeepsTheSizeAndClearsTheRest) {
  Buffer buffer("test");
  std::ranges::fill(buffer.span(), 1);
  buffer.release(5000);
  EXPECT_EQ(buffer.bufferSize(), Buffer::kStep);
  EXPECT_TRUE(std::ranges::all_of(buffer.first(5000), [](uint8_t byte) { return byte == 1; }));
  EXPECT_TRUE(isZero(buffer.span().subspan(5000)));

  std::ranges::fill(buffer.span(), 1);
  buffer.release(buffer.bufferSize() - 1);
  EXPECT_EQ(buffer.span().back(), 0);
  buffer.release(buffer.bufferSize());
}

}  // namespace
}  // namespace kiv
