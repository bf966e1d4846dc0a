#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// The secrets with which all objects of a backup set are encrypted, authenticated and named, and the key that protects
// them in their file. Shared as shared_ptr<const KeySet>, once the protecting key is final.
class KeySet final {
 public:
  static constexpr std::string_view errorDomain = "KeySetErrorDomain";

  // The key that protects the file, 72 bytes: AES-256 key, HMAC key, and the 8-byte salt it was derived from. Deriving
  // takes about a tenth of a second.
  static SecretBytes deriveEncryptionKey(std::string_view encryptionPassword, ByteView salt);
  static SecretBytes deriveEncryptionKeyWithRandomSalt(std::string_view encryptionPassword);
  static bool isDerivedFrom(const SecretBytes& derivedEncryptionKey, std::string_view encryptionPassword);

  // A new set of version 3.
  static KeySet withRandomKeys(SecretBytes derivedEncryptionKey);
  // A set from the keys of an earlier format.
  KeySet(int32_t encryptionVersion, SecretBytes encryptionKey, SecretBytes hmacKey, SecretBytes blobIdSalt,
         SecretBytes derivedEncryptionKey);

  // Opens the content of a key-set file. A wrong password or key fails with code::kWrongPassword.
  static Result<KeySet> openWithPassword(ByteView encryptedRepresentation, std::string_view encryptionPassword);
  static Result<KeySet> openWithDerivedKey(ByteView encryptedRepresentation, SecretBytes derivedEncryptionKey);
  // The content of a key-set file. The same bytes every time, as long as the protecting key stays.
  Result<Bytes> encryptedRepresentation() const;

  int32_t encryptionVersion() const { return encryptionVersion_; }
  const SecretBytes& encryptionKey() const { return encryptionKey_; }
  const SecretBytes& hmacKey() const { return hmacKey_; }
  const SecretBytes& blobIdSalt() const { return blobIdSalt_; }
  const SecretBytes& derivedEncryptionKey() const { return derivedEncryptionKey_; }

  // Replaces the protecting key, for a new password. Only before the set is shared.
  void setDerivedEncryptionKey(SecretBytes key) { derivedEncryptionKey_ = std::move(key); }
  // Derives the new protecting key from a password, with the old key's salt.
  void setDerivedEncryptionKeyUsingEncryptionPassword(std::string_view encryptionPassword);

 private:
  int32_t encryptionVersion_;
  SecretBytes encryptionKey_, hmacKey_, blobIdSalt_, derivedEncryptionKey_;
  Bytes iv_;
};

}  // namespace kiv
