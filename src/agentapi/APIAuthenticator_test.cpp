/*
 * Checks the key derivation and the message format against fixed values, so that a change which
 * would shut out existing clients shows up here. Round trips alone would not reveal it, since both
 * directions could change together. The last test covers keys and messages of unusable length.
 */
#include "agentapi/APIAuthenticator.h"

#include <gtest/gtest.h>

#include <numeric>

#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

TEST(APIAuthenticatorTest, DerivesTheKeyThatClientsDerive) {
  // The expected key below holds for this salt alone.
  if (settings::kApiKeySalt != "b45c741d338e98b1") GTEST_SKIP() << "built with another salt";
  EXPECT_EQ(hexStringWithData(APIAuthenticator::withAppPassword("a secret")->derivedAppPassword()),
            "c12439fa18324c12f4299bb5cd8b6f5671f089b2bd4559a13edf69411687544123574fb938475fe99da5f4b7d0ec3f54"
            "5a7793a888ecfac1f4fb614b0edce687");
}

// The expected values were made with Python's hmac and cryptography modules, the key being the bytes 0 to 63.
TEST(APIAuthenticatorTest, SignsAndEncryptsAsAgreed) {
  Bytes key(64);
  // Distinct bytes make it matter which half is used: 0 to 31 encrypt and 32 to 63 sign.
  std::iota(key.begin(), key.end(), 0);
  const auto authenticator = *APIAuthenticator::withDerivedAppPassword(key);

  EXPECT_EQ(authenticator.base64HMAC("1700000000"), "yqHaCttChv4DsiNDQ27gpsYJ9AzVoCs9zlMxfS1Oizk=");
  EXPECT_EQ(authenticator.base64HMAC("1700000000", bytesOf("body")), "+bFu4aXd1sjIXqu5eW8NA5c2MXNAKXcBayvfAZr+JYw=");
  EXPECT_TRUE(authenticator.isValidHMAC("+bFu4aXd1sjIXqu5eW8NA5c2MXNAKXcBayvfAZr+JYw=", "1700000000", bytesOf("body")));
  // The signature covers the date, so one second's difference spoils it.
  EXPECT_FALSE(
      authenticator.isValidHMAC("+bFu4aXd1sjIXqu5eW8NA5c2MXNAKXcBayvfAZr+JYw=", "1700000001", bytesOf("body")));
  EXPECT_FALSE(authenticator.isValidHMAC("", "1700000000", bytesOf("body")));

  // The 19 characters of the text are padded to 32 bytes, which makes 48 with the IV.
  const auto message = *hexStringToData(
      "6465666768696a6b6c6d6e6f70717273ad83712b20d89427af7cfe3b6d3be5d3b4da114e2d87ce786cbb95e5870ddebb");
  EXPECT_EQ(textOf(*authenticator.decrypt(message)), "{\"newPassword\":\"x\"}");
  // Lengths 0 and 16 are the edge cases, where the padding is a whole block.
  for (const std::string text : {"", "sixteen bytes...", "{}"}) {
    const std::string encrypted = authenticator.encrypt(text);
    EXPECT_EQ(textOf(*authenticator.decrypt(bytesOf(encrypted))), text);
    // The IV is random, so the same text encrypts differently the second time.
    EXPECT_NE(encrypted, authenticator.encrypt(text));
  }
}

TEST(APIAuthenticatorTest, RefusesShortKeysAndMessages) {
  EXPECT_EQ(APIAuthenticator::withDerivedAppPassword(Bytes(63)).error().description(), "invalid derived app password");
  const auto authenticator = *APIAuthenticator::withDerivedAppPassword(Bytes(64));
  // 0 and 15 bytes are too short for an IV, 16 leave no ciphertext, and 31 and 33 leave 15 and 17
  // bytes, which aren't whole blocks.
  for (const size_t length : {0, 15, 16, 31, 33}) EXPECT_FALSE(authenticator.decrypt(Bytes(length))) << length;
}

}  // namespace
}  // namespace kiv
