/*
 * Checks the key set file against a fixed sample, then a change of password, then the errors for
 * damaged files and unsuitable keys. The sample pins the format: a change to the layout or the
 * derivation that reading and writing share would pass a mere round trip, but not this.
 */
#include "core/crypto/KeySet.h"

#include <gtest/gtest.h>

#include <numeric>

#include "core/crypto/Encoding.h"

namespace kiv {
namespace {

// Made by an independent program from the password below and the bytes 10... (salt), 20... (IV), 40... (encryption
// key), 60... (HMAC key) and 80... (salt of blob identifiers).
constexpr std::string_view kPassword = "Schlüssel 7";
constexpr std::string_view kFile =
    "4b49565f454e435259505445445f4d41535445525f4b4559531011121314151617c210711adaac1c6ec16cafeafc037f24a9"
    "e0dee061f9d9b9e46d8893a397b732202122232425262728292a2b2c2d2e2f454d7f0fab0d8ec36c6b3b622d03aa0015b7b7"
    "e2a53be739907ff2ab422bee443e7672d9995e972bd1fa8250b84568428b6dac3e08f199e4cdc14954eed7a188a1210998b7"
    "9838f112e9fc5a2fb7b12ec40a9d967a8e62ff42b4fac0e19dfd477fceab7a3b3631dbfb32ed8d8dfec7963fa3c5b80a141a"
    "9ca02161eea60a727e";

// Counts up from the first value: from(0x40) is 0x40 to 0x5f.
SecretBytes from(uint8_t first) {
  SecretBytes bytes(32);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

TEST(KeySet, ReadsAndWritesTheFileByteForByte) {
  const Bytes file = hexStringToData(kFile).value();
  const KeySet keySet = KeySet::openWithPassword(file, kPassword).value();
  EXPECT_EQ(keySet.encryptionVersion(), 3);
  EXPECT_EQ(keySet.encryptionKey(), from(0x40));
  EXPECT_EQ(keySet.hmacKey(), from(0x60));
  EXPECT_EQ(keySet.blobIdSalt(), from(0x80));
  // Holds only because opening takes over the IV of the file.
  EXPECT_EQ(keySet.encryptedRepresentation().value(), file);
  EXPECT_TRUE(KeySet::openWithDerivedKey(file, keySet.derivedEncryptionKey()));
}

TEST(KeySet, ChangesItsPassword) {
  KeySet keySet = KeySet::withRandomKeys(KeySet::deriveEncryptionKeyWithRandomSalt("old"));
  // The last 8 of the 72 bytes, behind the AES and HMAC keys.
  const SecretBytes salt(keySet.derivedEncryptionKey().begin() + 64, keySet.derivedEncryptionKey().end());
  keySet.setDerivedEncryptionKeyUsingEncryptionPassword("new");
  const Bytes file = keySet.encryptedRepresentation().value();
  // 81 bytes up to the ciphertext, and 128 of ciphertext.
  EXPECT_EQ(file.size(), 209u);
  EXPECT_TRUE(std::equal(salt.begin(), salt.end(), file.begin() + 25));
  EXPECT_EQ(KeySet::openWithPassword(file, "new").value().encryptionKey(), keySet.encryptionKey());
  // The salt is unchanged, so it is the HMAC that gives the old password away.
  EXPECT_EQ(KeySet::openWithPassword(file, "old").error().code(), code::kWrongPassword);
}

TEST(KeySet, RefusesWhatIsNoKeySetOrNotItsKey) {
  const Bytes file = hexStringToData(kFile).value();
  const SecretBytes key = KeySet::deriveEncryptionKey(kPassword, ByteView(file).subspan(25, 8));
  // 81 bytes are everything but the ciphertext, one byte too few for the header check.
  EXPECT_EQ(KeySet::openWithDerivedKey(ByteView(file).first(81), key).error().code(), -1);
  // 71 bytes instead of 72 are a malformed key, not a wrong one, hence -1.
  EXPECT_EQ(KeySet::openWithDerivedKey(file, SecretBytes(key.begin(), key.end() - 1)).error().code(), -1);

  // Offset and expected code for one flipped bit in the header, salt, HMAC, IV and last byte of
  // ciphertext. Only the header gives -1; the others cannot be told from a wrong password, which
  // is -46.
  const std::pair<size_t, int64_t> damages[] = {{0, -1}, {25, -46}, {33, -46}, {65, -46}, {208, -46}};
  for (const auto& [position, code] : damages) {
    Bytes damaged = file;
    damaged[position] ^= 1;
    EXPECT_EQ(KeySet::openWithDerivedKey(damaged, key).error().code(), code) << position;
  }
}

}  // namespace
}  // namespace kiv
