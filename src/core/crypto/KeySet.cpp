/*
 * Creates, opens and writes the key set file, whose secrets are protected by a key derived from a
 * password. Opening with a password reads the salt from the file, derives the key and continues as
 * opening with a derived key: salt, then HMAC, then decryption, then parsing. Writing goes the
 * other way and computes the HMAC last. The derived key carries its salt at its end, so a set can
 * be written again without the password.
 */
#include "core/crypto/KeySet.h"

#include <algorithm>

#include "core/crypto/AES.h"
#include "core/crypto/HMAC.h"
#include "core/crypto/KeyDerivation.h"
#include "core/crypto/Random.h"
#include "core/io/FieldIO.h"

// The file:
//
//     0  25  "KIV_ENCRYPTED_MASTER_KEYS"
//    25   8  salt of the derived key
//    33  32  HMAC-SHA256 of everything behind it
//    65  16  IV
//    81      AES-256-CBC: version (32 bits), encryption key, HMAC key, salt of blob identifiers (DataIO fields)
namespace kiv {

static constexpr std::string_view kHeader = "KIV_ENCRYPTED_MASTER_KEYS";
// Each field begins where the one before it ends: 25 + 8 = 33, 33 + 32 = 65, and the 16-byte IV
// ends at 81.
static constexpr size_t kSaltAt = 25, kSaltLength = 8, kHMACAt = 33, kHMACLength = 32, kIVAt = 65, kCiphertextAt = 81;

namespace {

// The parts of a derived key.
struct DerivedKey {
  // Views into the key passed to of(), which must outlive them.
  ByteView aesKey, hmacKey, salt;

  static Result<DerivedKey> of(ByteView key) {
    if (key.size() != 72) return fail(KeySet::errorDomain, -1, "invalid derived encryption key length");
    return DerivedKey{key.first(32), key.subspan(32, 32), key.subspan(64)};
  }
};

SecretBytes randomSecret(size_t length) {
  SecretBytes secret(length);
  fillWithRandomBytes(secret);
  return secret;
}

}  // namespace

SecretBytes KeySet::deriveEncryptionKey(std::string_view encryptionPassword, ByteView salt) {
  SecretBytes key = pbkdf2(Digest::Kind::sha256, encryptionPassword, salt, 200'000, 64);
  // Makes the 64 derived bytes the 72 that DerivedKey::of() demands, and lets isDerivedFrom()
  // repeat the derivation from the key alone.
  key.insert(key.end(), salt.begin(), salt.end());
  return key;
}

SecretBytes KeySet::deriveEncryptionKeyWithRandomSalt(std::string_view encryptionPassword) {
  return deriveEncryptionKey(encryptionPassword, dataWithRandomBytesOfLength(kSaltLength));
}

bool KeySet::isDerivedFrom(const SecretBytes& key, std::string_view encryptionPassword) {
  const auto parts = DerivedKey::of(key);
  // A key of the wrong length is refused before the slow derivation starts.
  return parts && key == deriveEncryptionKey(encryptionPassword, parts->salt);
}

KeySet KeySet::withRandomKeys(SecretBytes derivedEncryptionKey) {
  return KeySet(3, randomSecret(32), randomSecret(32), randomSecret(32), std::move(derivedEncryptionKey));
}

// The IV is drawn once here and then kept, so that encryptedRepresentation() gives the same bytes
// on each call.
KeySet::KeySet(int32_t encryptionVersion, SecretBytes encryptionKey, SecretBytes hmacKey, SecretBytes blobIdSalt,
               SecretBytes derivedEncryptionKey)
    : encryptionVersion_(encryptionVersion),
      encryptionKey_(std::move(encryptionKey)),
      hmacKey_(std::move(hmacKey)),
      blobIdSalt_(std::move(blobIdSalt)),
      derivedEncryptionKey_(std::move(derivedEncryptionKey)),
      iv_(dataWithRandomBytesOfLength(kAESBlock)) {}

void KeySet::setDerivedEncryptionKeyUsingEncryptionPassword(std::string_view encryptionPassword) {
  // The old key must still end in its salt. The new key is complete before the assignment replaces
  // the bytes that the salt view points to.
  derivedEncryptionKey_ = deriveEncryptionKey(encryptionPassword, ByteView(derivedEncryptionKey_).last(kSaltLength));
}

static Result<> checkHeader(ByteView file) {
  // Demands at least one byte of ciphertext, so the fixed offsets that the callers use all lie
  // inside the file.
  if (file.size() <= kCiphertextAt) return fail(KeySet::errorDomain, -1, "not enough bytes in encrypted key set data");
  if (!textOf(file).starts_with(kHeader))
    return fail(KeySet::errorDomain, -1, "invalid header for encrypted key set data");
  return {};
}

Result<KeySet> KeySet::openWithPassword(ByteView file, std::string_view encryptionPassword) {
  TRY(checkHeader(file));
  return openWithDerivedKey(file, deriveEncryptionKey(encryptionPassword, file.subspan(kSaltAt, kSaltLength)));
}

Result<KeySet> KeySet::openWithDerivedKey(ByteView file, SecretBytes derivedEncryptionKey) {
  TRY(checkHeader(file));
  const auto key = TRY(DerivedKey::of(derivedEncryptionKey));
  // A key with another salt cannot belong to this file, which is found out here without computing
  // an HMAC.
  if (!std::ranges::equal(key.salt, file.subspan(kSaltAt, kSaltLength)))
    return fail(errorDomain, code::kWrongPassword,
                "salt in given derived encryption key does not match salt in encrypted representation");
  // Checked before anything is decrypted. A damaged IV or ciphertext fails here too, and looks the
  // same as a wrong password.
  if (!equalInConstantTime(hmacSHA256(key.hmacKey, {file.subspan(kIVAt)}), file.subspan(kHMACAt, kHMACLength)))
    return fail(errorDomain, code::kWrongPassword, "incorrect password");

  const ByteView iv = file.subspan(kIVAt, kAESBlock), ciphertext = file.subspan(kCiphertextAt);
  SecretBytes plaintext(ciphertext.size());
  const auto length = aesDecrypt(key.aesKey, iv, ciphertext, plaintext);
  // The HMAC matched, so the password is not to blame, and the error code differs.
  if (!length) return fail(errorDomain, code::kKeysUnreadable, "failed to decrypt the encrypted master key data");

  DataInputStream stream(ByteView(plaintext).first(*length), "keyset");
  auto readSecret = [&]() -> Result<SecretBytes> {
    Bytes bytes = TRY(DataIO::read(stream));
    SecretBytes secret = secretBytes(bytes);
    // The plain copy is wiped as soon as the secret has its own. The test for empty avoids passing
    // on a null pointer.
    if (!bytes.empty()) explicit_bzero(bytes.data(), bytes.size());
    return secret;
  };
  const uint32_t version = TRY(IntegerIO::readUInt32(stream));
  SecretBytes encryptionKey = TRY(readSecret());
  SecretBytes hmacKey = TRY(readSecret());
  SecretBytes blobIdSalt = TRY(readSecret());
  // The views in key point into derivedEncryptionKey, so it may be moved only now that they are no
  // longer needed.
  KeySet result(static_cast<int32_t>(version), std::move(encryptionKey), std::move(hmacKey), std::move(blobIdSalt),
                std::move(derivedEncryptionKey));
  // Replaces the random IV of the constructor with that of the file, so that writing the set again
  // reproduces the file.
  result.iv_.assign(iv.begin(), iv.end());
  return result;
}

Result<Bytes> KeySet::encryptedRepresentation() const {
  const auto key = TRY(DerivedKey::of(derivedEncryptionKey_));
  Bytes plaintext;
  plaintext.reserve(28 + encryptionKey_.size() + hmacKey_.size() + blobIdSalt_.size());  // growing would leave a copy
  IntegerIO::writeUInt32(static_cast<uint32_t>(encryptionVersion_), plaintext);
  for (const SecretBytes* secret : {&encryptionKey_, &hmacKey_, &blobIdSalt_}) DataIO::write(*secret, plaintext);

  // Sized for the longest padding, then cut to the real length. Three 32-byte secrets make a
  // plaintext that pads to 128 bytes, so the file has 81 + 128 = 209. Shrinking does not move the
  // bytes already written through out.
  Bytes file(kCiphertextAt + plaintext.size() + kAESBlock);
  const ByteSpan out = file;
  file.resize(kCiphertextAt + aesEncrypt(key.aesKey, iv_, plaintext, out.subspan(kCiphertextAt)));
  explicit_bzero(plaintext.data(), plaintext.size());
  std::ranges::copy(kHeader, file.begin());
  std::ranges::copy(key.salt, file.begin() + kSaltAt);
  std::ranges::copy(iv_, file.begin() + kIVAt);
  // The IV and ciphertext must be in place before this, as the HMAC covers both. Header and salt
  // lie outside it.
  std::ranges::copy(hmacSHA256(key.hmacKey, {ByteView(file).subspan(kIVAt)}), file.begin() + kHMACAt);
  return file;
}

}  // namespace kiv
