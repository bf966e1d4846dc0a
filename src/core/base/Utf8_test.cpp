/*
 * Runs valid and broken byte sequences through isUTF8 and asUTF8: what the first accepts, the
 * second must return unchanged.
 */
#include "core/base/Utf8.h"

#include <gtest/gtest.h>

namespace kiv {

TEST(Utf8, TellsTextFromOtherBytes) {
  // U+D7FF and U+E000 enclose the surrogates, and U+10FFFF is the last code point.
  for (const char* good : {"", "abc", "\u00e9", "\u20ac", "\U0001F600", "\uD7FF\uE000", "\U0010FFFF"}) {
    EXPECT_TRUE(isUTF8(good)) << good;
    EXPECT_EQ(asUTF8(good), good);
  }
  // Each bad byte gets its own replacement, so a surrogate's three bytes give three.
  const std::pair<const char*, const char*> bad[] = {
      {"a\xFF", "a\uFFFD"},
      {"\xC0\x80", "\uFFFD\uFFFD"},                      // overlong
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // a surrogate
      {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
      {"\xE2\x82", "\uFFFD\uFFFD"},                      // cut off
      {"\xC3(", "\uFFFD("},
  };
  for (auto [bytes, mended] : bad) {
    EXPECT_FALSE(isUTF8(bytes)) << mended;
    EXPECT_EQ(asUTF8(bytes), mended);
  }
}

}  // namespace kiv
