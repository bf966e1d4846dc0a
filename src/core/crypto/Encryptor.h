#pragma once

#include <memory>
#include <mutex>

#include "core/crypto/EncryptedObject.h"
#include "core/io/Buffer.h"

namespace kiv {

// Encrypts the objects of a backup set. One serves all workers of a run at once.
class Encryptor final {
 public:
  static constexpr std::string_view errorDomain = "EncryptorErrorDomain";

  static Result<std::unique_ptr<Encryptor>> create(std::shared_ptr<const KeySet> keySet);

  const KeySet& keySet() const { return *keySet_; }
  const SecretBytes& blobIdSalt() const { return keySet_->blobIdSalt(); }

  // stretchEncryptionKey matters to key sets of version 1 only: it chooses between their two keys.
  Result<Bytes> encrypt(ByteView plaintext, bool stretchEncryptionKey) const;
  // Writes into a buffer, which is grown as needed, and returns the length of the encrypted object. The plaintext may
  // lie in the same buffer, behind the room for the header, if the buffer need not grow.
  Result<uint64_t> encrypt(ByteView plaintext, Buffer& into, bool stretchEncryptionKey) const;
  // Encrypts with the keys of an existing object, which gives the same bytes again.
  Result<uint64_t> encrypt(ByteView plaintext, const ObjectKeys& keys, Buffer& into, bool stretchEncryptionKey) const;

 private:
  Encryptor(std::shared_ptr<const KeySet> keySet, std::optional<ObjectEncryptorV1> versionOneKeys);
  ObjectKeys newObjectKeys() const;
  size_t encrypt(ByteView plaintext, const ObjectKeys* keys, ByteSpan into, bool stretchEncryptionKey) const;

  const std::shared_ptr<const KeySet> keySet_;
  const std::optional<ObjectEncryptorV1> versionOneKeys_;

  // A session key serves 257 objects.
  mutable std::mutex symmetricKeyLock_;  // guards symmetricKey_ and symmetricKeyUses_
  mutable SecretBytes symmetricKey_;
  mutable int symmetricKeyUses_ = 0;
};

}  // namespace kiv
