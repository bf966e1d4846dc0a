/*
 * Checks the encoders and decoders in both directions, with the lenient cases their callers may
 * meet, and the form and spread of the random strings.
 */
#include "core/crypto/Encoding.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/crypto/Random.h"

namespace kiv {
namespace {

TEST(Encoding, Hex) {
  EXPECT_EQ(hexStringWithData(Bytes{0x00, 0xFF, 0x0A}), "00ff0a");
  EXPECT_EQ(hexStringToData("0A1b").value(), (Bytes{0x0A, 0x1B}));
  EXPECT_EQ(hexStringToData("abc").value(), Bytes{0xAB});
  EXPECT_EQ(hexStringToData("0g").error().description(), "invalid hex string 0g");
}

TEST(Encoding, Base64) {
  // The lengths cover no padding, one and two padding characters; the last case needs both "+" and
  // "/".
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {"\xFB\xFF", "+/8="}};
  for (const auto& [plain, encoded] : cases) {
    EXPECT_EQ(encodeBase64(bytesOf(plain)), encoded);
    EXPECT_EQ(textOf(decodeBase64(encoded)), plain);
  }
  EXPECT_EQ(encodeBase64URLSafe(bytesOf("\xFB\xFF")), "-_8");
  EXPECT_EQ(textOf(decodeBase64("YWJj\r\nYWJj\n")), "abcabc");
  // A space is not skipped as a line break is, but ends the decoding.
  EXPECT_EQ(textOf(decodeBase64("YWJj YWJj")), "abc");
}

TEST(Encoding, Scramble) {
  EXPECT_EQ(kivEncodedString("a"), "41");
  // Covers bytes above 127 and, with the line feed, one below 32 that wraps around.
  EXPECT_EQ(kivDecodedString(kivEncodedString("Grüße\n")), "Grüße\n");
  EXPECT_EQ(kivDecodedString("no hex"), std::nullopt);
}

TEST(Random, Forms) {
  const std::string uuid = stringWithRandomUUID();
  ASSERT_EQ(uuid.size(), 36u);
  // The version digit, 4 for random UUIDs.
  EXPECT_EQ(uuid[14], '4');
  for (size_t i = 0; i < uuid.size(); i++)
    EXPECT_TRUE(i == 8 || i == 13 || i == 18 || i == 23 ? uuid[i] == '-'
                                                        : std::string("0123456789ABCDEF").contains(uuid[i]));
  EXPECT_NE(stringWithRandomUUID(), uuid);

  const std::string text = stringWithRandomCharacters(20'000);
  EXPECT_EQ(text.size(), 20'000u);
  // The first and last of each range would show a range cut short. About 322 of each are expected
  // with a standard deviation near 18, so chance hardly ever exceeds 130.
  for (char c : std::string_view("azAZ09")) EXPECT_NEAR(std::ranges::count(text, c), 20'000 / 62, 130);
}

}  // namespace
}  // namespace kiv
