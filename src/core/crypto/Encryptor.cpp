/*
 * Builds encrypted objects: a header with magic, HMAC, master IV and encrypted metadata, followed
 * by the ciphertext. The public overloads make room and hand over to the private encrypt(), which
 * uses the keys it is given or gets new ones from newObjectKeys(). The data is encrypted with a
 * session key that many objects share; that key travels in the metadata, itself encrypted with the
 * key set's encryption key. With version 1 keys, the whole job goes to them instead.
 */
#include "core/crypto/Encryptor.h"

#include <algorithm>

#include "core/crypto/AES.h"
#include "core/crypto/HMAC.h"
#include "core/crypto/Random.h"

namespace kiv {

using namespace envelope;

// The header plus one block, since padding lengthens the ciphertext by up to that much.
static constexpr size_t kRoomNeeded = encryptedBlobHeaderLength + kAESBlock;

Result<std::unique_ptr<Encryptor>> Encryptor::create(std::shared_ptr<const KeySet> keySet) {
  auto versionOneKeys = TRY(envelope::versionOneKeys(keySet.get(), errorDomain));
  // A failure to get this key is reported here, because the private encrypt() returns a plain
  // length and cannot report it.
  if (versionOneKeys) TRY(versionOneKeys->key(true));
  return std::unique_ptr<Encryptor>(new Encryptor(std::move(keySet), std::move(versionOneKeys)));
}

Encryptor::Encryptor(std::shared_ptr<const KeySet> keySet, std::optional<ObjectEncryptorV1> versionOneKeys)
    : keySet_(std::move(keySet)), versionOneKeys_(std::move(versionOneKeys)), symmetricKey_(32) {
  fillWithRandomBytes(symmetricKey_);
}

Result<Bytes> Encryptor::encrypt(ByteView plaintext, bool stretchEncryptionKey) const {
  Bytes object(plaintext.size() + kRoomNeeded);
  object.resize(encrypt(plaintext, nullptr, object, stretchEncryptionKey));
  return object;
}

Result<uint64_t> Encryptor::encrypt(ByteView plaintext, Buffer& into, bool stretchEncryptionKey) const {
  TRY(into.growToAtLeast(plaintext.size() + kRoomNeeded));
  return encrypt(plaintext, nullptr, into.span(), stretchEncryptionKey);
}

Result<uint64_t> Encryptor::encrypt(ByteView plaintext, const ObjectKeys& keys, Buffer& into,
                                    bool stretchEncryptionKey) const {
  TRY(into.growToAtLeast(plaintext.size() + kRoomNeeded));
  return encrypt(plaintext, &keys, into.span(), stretchEncryptionKey);
}

// Random bytes are drawn for 64 objects at once: each call of the generator takes a lock, and more time than encrypting
// a small object.
static void nextIVs(ByteSpan ivs) {
  thread_local std::array<uint8_t, 64 * 32> stock;
  thread_local size_t left = 0;
  if (left == 0) {
    fillWithRandomBytes(stock);
    left = stock.size();
  }
  // Bytes are handed out from the end. The size must divide 2048, as the 32 of newObjectKeys()
  // does: left then goes 2048, 2016 and so on to exactly 0, and never wraps below it.
  left -= ivs.size();
  std::copy_n(stock.begin() + left, ivs.size(), ivs.begin());
}

ObjectKeys Encryptor::newObjectKeys() const {
  ObjectKeys keys;
  nextIVs(ByteSpan(keys.bytes).first(32));

  std::lock_guard lock(symmetricKeyLock_);
  std::ranges::copy(symmetricKey_, keys.bytes.begin() + 32);
  // The key was copied before this test, so the 257th call, which finds 256 here, still returns
  // the old key and renews it for the next object.
  if (symmetricKeyUses_++ > 255) {
    fillWithRandomBytes(symmetricKey_);
    symmetricKeyUses_ = 0;
  }
  return keys;
}

size_t Encryptor::encrypt(ByteView plaintext, const ObjectKeys* given, ByteSpan into, bool stretchEncryptionKey) const {
  // Given keys play no part in version 1.
  if (versionOneKeys_) return (*versionOneKeys_->key(stretchEncryptionKey))->encrypt(plaintext, into);

  const ObjectKeys keys = given ? *given : newObjectKeys();
  const size_t length = encryptedBlobHeaderLength + aesEncrypt(keys.symmetricKey(), keys.dataIV(), plaintext,
                                                               into.subspan(encryptedBlobHeaderLength));
  std::array<uint8_t, kMetadataLength> metadata;
  aesEncrypt(keySet_->encryptionKey(), keys.masterIV(), keys.dataIVAndSymmetricKey(), metadata);

  std::ranges::copy(kMagic, into.begin());
  std::ranges::copy(keys.masterIV(), into.begin() + kMasterIVAt);
  std::ranges::copy(metadata, into.begin() + kMetadataAt);
  // Comes last, because it covers everything from the master IV to the end of the ciphertext.
  const auto hmac = hmacSHA256(keySet_->hmacKey(), {into.first(length).subspan(kMasterIVAt)});
  std::ranges::copy(hmac, into.begin() + kHMACAt);
  return length;
}

}  // namespace kiv
