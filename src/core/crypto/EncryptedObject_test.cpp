/*
 * Tests Encryptor and Decryptor together, against ciphertexts made elsewhere and against each
 * other. The fixture shares one version-3 key set between both, so that what one writes the other
 * must open. The tests cover the exact bytes, lengths around the block size, damage, the reuse of
 * session keys and use by several threads. Version 1 and unusable key sets are tested apart, with
 * key sets of their own.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <set>
#include <thread>

#include "core/crypto/Decryptor.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Encryptor.h"

namespace kiv {
namespace {

const ByteView kText = bytesOf("The quick brown fox jumps over the lazy dog.");

// Made by an independent program from the text above, with the key set below and the bytes a0... (master IV) and
// c0... (data IV and session key).
constexpr std::string_view kObject =
    "4b49564f50c032eced6952d26e91ec878834756446bbddfc2966c994bda5cf7802d0a68ca0a1a2a3a4a5a6a7a8a9aaabacad"
    "aeafad91fde39d30a05ac43ede248b0897b761b1b29a31132d3421d7424bfb947ef5bd1d1a3d3206a453c63e72066613e3df"
    "a58ca8858487c9205264edf4e0ea3e373af12395ee4185f59302ad6a4e528a46762c6d12f49dade3f57fa74bb6848ac37bc2"
    "0539b28b701e2c329c68b0e3c6cf";

// Bytes that count up from `first` and go on at 0 after 255, so they are the same in each run.
SecretBytes from(uint8_t first, size_t length = 32) {
  SecretBytes bytes(length);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

class EncryptedObject : public testing::Test {
 protected:
  // The keys differ from each other, so using one in place of another would change the bytes.
  std::shared_ptr<const KeySet> keySet_ =
      std::make_shared<const KeySet>(3, from(0x40), from(0x60), from(0x80), SecretBytes());
  std::unique_ptr<Encryptor> encryptor_ = Encryptor::create(keySet_).value();
  std::unique_ptr<Decryptor> decryptor_ = Decryptor::create(keySet_).value();
};

TEST_F(EncryptedObject, ReadsAndWritesTheFormatByteForByte) {
  const Bytes object = hexStringToData(kObject).value();
  EXPECT_EQ(textOf(decryptor_->decrypt(object, true).value()), textOf(kText));

  Buffer buffer("test");
  // Encrypting normally picks its own random values. Taking them from the header makes the result
  // comparable, and the header alone is enough for that.
  const ObjectKeys keys = decryptor_->objectKeys(ByteView(object).first(encryptedBlobHeaderLength)).value();
  const uint64_t length = encryptor_->encrypt(kText, keys, buffer, true).value();
  EXPECT_EQ(hexStringWithData(buffer.first(length)), kObject);
}

TEST_F(EncryptedObject, RoundTripsEveryLength) {
  Buffer encrypted("encrypted");
  const SecretBytes data = from(0, 70'000);
  // Empty, a single byte, either side of a full block, and an object of many blocks.
  for (size_t length : {0, 1, 15, 16, 17, 70'000}) {
    const ByteView plaintext = ByteView(data).first(length);
    const uint64_t objectLength = encryptor_->encrypt(plaintext, encrypted, true).value();
    // Padding adds 1 to 16 bytes: 15 bytes fill one block, while 16 need a second one.
    EXPECT_EQ(objectLength, encryptedBlobHeaderLength + (length / 16 + 1) * 16);
    // The plaintext now lies inside `encrypted`, which the next round writes over, so it is
    // compared at once.
    const auto decrypted = decryptor_->decryptInPlace(encrypted.span().first(objectLength), true);
    EXPECT_TRUE(std::ranges::equal(decrypted.value(), plaintext)) << length;
  }
}

TEST_F(EncryptedObject, DamageIsFound) {
  const Bytes object = encryptor_->encrypt(kText, true).value();
  for (size_t i = 0; i < object.size(); i++) {
    Bytes damaged = object;
    damaged[i] ^= 0x80;
    // The first four bytes are the magic, checked before the HMAC and reported as -1. Damage
    // behind them changes either the stored HMAC or the bytes it covers.
    EXPECT_EQ(decryptor_->decrypt(damaged, true).error().code(), i < 4 ? -1 : code::kDamaged) << i;
  }
  // Nothing, a header one byte short, and a header without any data behind it.
  for (size_t length : {0, 115, 116}) EXPECT_FALSE(decryptor_->decrypt(ByteView(object).first(length), true));
}

TEST_F(EncryptedObject, SessionKeysServe257Objects) {
  std::vector<ObjectKeys> keys;
  // Empty plaintexts do here, as each still gets an envelope with keys.
  for (int i = 0; i < 258; i++) keys.push_back(decryptor_->objectKeys(encryptor_->encrypt({}, true).value()).value());
  // Objects 0 to 256 may share a session key, which makes 257; the next one must have a new key.
  EXPECT_TRUE(std::ranges::equal(keys[0].symmetricKey(), keys[256].symmetricKey()));
  EXPECT_FALSE(std::ranges::equal(keys[0].symmetricKey(), keys[257].symmetricKey()));
  std::set<std::string_view> ivs;
  // Sharing a session key is no reason to repeat a vector: the 258 data IVs and 258 master IVs
  // must be 516 different values. The set only points into `keys`, which must not grow any more.
  for (const ObjectKeys& key : keys) ivs.insert({textOf(key.dataIV()), textOf(key.masterIV())});
  EXPECT_EQ(ivs.size(), 2 * keys.size());
}

TEST_F(EncryptedObject, ManyThreadsShareOneEncryptor) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; i++)
    threads.emplace_back([&, i] {
      // Length and fill differ by thread, from 0 to 300 bytes, so a mix-up between threads would
      // show.
      const Bytes data(100 * i, static_cast<uint8_t>(i));
      for (int round = 0; round < 300; round++)
        ASSERT_EQ(decryptor_->decrypt(encryptor_->encrypt(data, true).value(), true).value(), data);
    });
}

// Both ciphertexts made by an independent program.
TEST(EncryptionVersion1, UsesKeysMadeFromAPassword) {
  // The password has a letter outside ASCII, and the salt has the 8 bytes that the stretched key
  // asks for.
  const auto keySet =
      std::make_shared<const KeySet>(1, secretBytes(bytesOf("pässword")), SecretBytes(), from(0x10, 8), SecretBytes());
  const auto encryptor = Encryptor::create(keySet).value();
  const auto decryptor = Decryptor::create(keySet).value();
  const std::pair<bool, std::string_view> cases[] = {
      {false, "9cf781f27a7b6d61c7d6906b5363fc9f9d7dbd44f8a770b30b9817635ea380b8a34fa4d7a79d599cd58cb3d919d66d78"},
      {true, "c0106596ca594e9ab86025632b05e2b162d3483e463639b01b011e48450d8e7ba704387b66dcfe46d4702489ba682d80"}};
  for (const auto& [stretch, ciphertext] : cases) {
    // The vector comes from the password too, so the same input gives the same ciphertext and can
    // be compared.
    EXPECT_EQ(hexStringWithData(encryptor->encrypt(kText, stretch).value()), ciphertext);
    const Bytes object = hexStringToData(ciphertext).value();
    EXPECT_EQ(textOf(decryptor->decrypt(object, stretch).value()), textOf(kText));
    // The other key of the pair leaves invalid padding, which is reported as a wrong password.
    EXPECT_EQ(decryptor->decrypt(object, !stretch).error().code(), -46);
  }
  // Version 1 has no header, so an empty object stays empty.
  EXPECT_TRUE(encryptor->encrypt({}, true).value().empty());

  // Without the salt, only one of the keys is there.
  const auto unsalted =
      std::make_shared<const KeySet>(1, keySet->encryptionKey(), SecretBytes(), SecretBytes(), SecretBytes());
  const auto half = Decryptor::create(unsalted).value();
  EXPECT_EQ(textOf(half->decrypt(hexStringToData(cases[0].second).value(), false).value()), textOf(kText));
  EXPECT_EQ(half->decrypt(hexStringToData(cases[1].second).value(), true).error().description(),
            "the salt of the encryption key is lost");
  // Without the salt a set can still be read in part, but must not be used to write.
  EXPECT_FALSE(Encryptor::create(unsalted));
}

TEST(Encryptor, RefusesUnusableKeySets) {
  auto errorOf = [](int32_t version, SecretBytes key, size_t saltLength) {
    auto keySet = std::make_shared<const KeySet>(version, std::move(key), from(0), from(0, saltLength), SecretBytes());
    return Encryptor::create(std::move(keySet)).error().description();
  };
  EXPECT_EQ(errorOf(3, from(0, 31), 32), "invalid encryption key length");
  EXPECT_EQ(errorOf(1, {}, 8), "missing encryption password");
  // The bytes 0x40 to 0x5F are ASCII and so pass as a password; only then is the salt's length
  // looked at.
  EXPECT_EQ(errorOf(1, from(0x40), 7), "salt must be 8 bytes or nil");
  EXPECT_EQ(Encryptor::create(nullptr).error().description(), "nil KeySet parameter");
}

}  // namespace
}  // namespace kiv
