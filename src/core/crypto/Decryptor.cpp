/*
 * Opens encrypted objects in one of two formats, settled in create() by whether the key set yields
 * version-1 keys. With them, the whole object goes to the password key. Otherwise the header's
 * magic and HMAC are checked, objectKeys unwraps the object's own keys, and these decrypt what
 * follows the header. Both public ways of decrypting share the private decrypt and differ in where
 * the plaintext goes.
 */
#include "core/crypto/Decryptor.h"

#include <algorithm>

#include "core/base/ZoLog.h"
#include "core/crypto/AES.h"
#include "core/crypto/HMAC.h"

namespace kiv {

using namespace envelope;

Result<std::unique_ptr<Decryptor>> Decryptor::create(std::shared_ptr<const KeySet> keySet) {
  auto versionOneKeys = TRY(envelope::versionOneKeys(keySet.get(), errorDomain));
  return std::unique_ptr<Decryptor>(new Decryptor(std::move(keySet), std::move(versionOneKeys)));
}

Result<Bytes> Decryptor::decrypt(ByteView object, bool stretchEncryptionKey) const {
  // Padding makes the plaintext shorter than the object, so this is room enough; the rest is cut
  // off below.
  Bytes plaintext(object.size());
  const size_t length = TRY(decrypt(object, ByteSpan(plaintext), stretchEncryptionKey));
  plaintext.resize(length);
  return plaintext;
}

Result<ByteView> Decryptor::decryptInPlace(ByteSpan object, bool stretchEncryptionKey) const {
  // Output begins where the ciphertext does, behind the header. The minimum keeps subspan valid
  // for an object shorter than a header, which decrypt then refuses.
  const ByteSpan data = object.subspan(versionOneKeys_ ? 0 : std::min(encryptedBlobHeaderLength, object.size()));
  const size_t length = TRY(decrypt(object, data, stretchEncryptionKey));
  return data.first(length);
}

Result<size_t> Decryptor::decrypt(ByteView object, ByteSpan into, bool stretchEncryptionKey) const {
  if (versionOneKeys_) return TRY(versionOneKeys_->key(stretchEncryptionKey))->decrypt(object, into);

  // Even an empty plaintext has a block of padding, so a header alone is too small.
  if (object.size() <= encryptedBlobHeaderLength) return fail(errorDomain, -1, "encrypted object is too small");
  if (!textOf(object).starts_with(kMagic)) return fail(errorDomain, -1, "object header not equal to 'KIVO'");
  // This comes before decryption, so an object that fails it is not overwritten in place.
  const auto hmac = hmacSHA256(keySet_->hmacKey(), {object.subspan(kMasterIVAt)});
  if (!equalInConstantTime(hmac, object.subspan(kHMACAt, kHMACLength)))
    return fail(errorDomain, code::kDamaged, fmt::format("HMACSHA256 of {}-byte object is incorrect", object.size()));

  const auto keys = TRY(objectKeys(object));
  const auto length = aesDecrypt(keys.symmetricKey(), keys.dataIV(), object.subspan(encryptedBlobHeaderLength), into);
  if (!length) return fail(errorDomain, -1, "failed to decrypt object data: decode error");
  return *length;
}

Result<ObjectKeys> Decryptor::objectKeys(ByteView header) const {
  if (header.size() < encryptedBlobHeaderLength) return fail(errorDomain, -1, "encrypted object header is too small");
  if (versionOneKeys_) return fail(errorDomain, -1, "objects of encryption version 1 have no keys of their own");
  ObjectKeys keys;
  std::ranges::copy(header.subspan(kMasterIVAt, 16), keys.bytes.begin());
  SecretBytes metadata(kMetadataLength);
  const auto length =
      aesDecrypt(keySet_->encryptionKey(), keys.masterIV(), header.subspan(kMetadataAt, kMetadataLength), metadata);
  if (!length) return fail(errorDomain, -1, "failed to decrypt session key: decode error");
  // The 64 encrypted bytes are 48 of content, a 16-byte vector and a 32-byte key, and a full block
  // of padding.
  if (*length != keys.dataIVAndSymmetricKey().size())
    return fail(errorDomain, -1, fmt::format("unexpected length for decrypted iv and key: {}", *length));
  std::copy_n(metadata.begin(), *length, keys.bytes.begin() + 16);
  return keys;
}

}  // namespace kiv
