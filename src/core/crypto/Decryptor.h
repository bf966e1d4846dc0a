#pragma once

#include <memory>

#include "core/crypto/EncryptedObject.h"

namespace kiv {

// Opens the objects of a backup set. Immutable; any number of threads may use it.
class Decryptor final {
 public:
  static constexpr std::string_view errorDomain = "DecryptorErrorDomain";

  static Result<std::unique_ptr<Decryptor>> create(std::shared_ptr<const KeySet> keySet);

  const KeySet& keySet() const { return *keySet_; }
  const SecretBytes& blobIdSalt() const { return keySet_->blobIdSalt(); }

  // stretchEncryptionKey must be the same as when the object was encrypted.
  Result<Bytes> decrypt(ByteView object, bool stretchEncryptionKey) const;
  // The plaintext overwrites the object.
  Result<ByteView> decryptInPlace(ByteSpan object, bool stretchEncryptionKey) const;

  // The keys in an object's header, with which Encryptor makes the same object again. The HMAC is not checked.
  Result<ObjectKeys> objectKeys(ByteView encryptedObjectHeader) const;

 private:
  Decryptor(std::shared_ptr<const KeySet> keySet, std::optional<ObjectEncryptorV1> versionOneKeys)
      : keySet_(std::move(keySet)), versionOneKeys_(std::move(versionOneKeys)) {}
  Result<size_t> decrypt(ByteView object, ByteSpan into, bool stretchEncryptionKey) const;

  std::shared_ptr<const KeySet> keySet_;
  std::optional<ObjectEncryptorV1> versionOneKeys_;
};

}  // namespace kiv
