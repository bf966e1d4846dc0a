#pragma once

#include <optional>
#include <string_view>

#include "core/base/Result.h"
#include "core/crypto/SecretBytes.h"

struct evp_md_st;

namespace kiv {

// A password's AES-256-CBC key and initialisation vector, with which encryption version 1 encrypted every object. There
// is no authentication: a wrong key nearly always shows as bad padding (code::kWrongPassword). Immutable; share it
// freely.
class CryptoKey final {
 public:
  static constexpr std::string_view errorDomain = "CryptoKeyErrorDomain";

  // The salt has 8 bytes, or none.
  static Result<CryptoKey> withPassword(std::string_view password, ByteView salt);
  static Result<CryptoKey> legacyWithPassword(std::string_view password);

  // Both return the length written, 0 for empty input. Encrypting needs room for 16 bytes more than the plaintext has.
  size_t encrypt(ByteView plaintext, ByteSpan into) const;
  Result<size_t> decrypt(ByteView ciphertext, ByteSpan into) const;

 private:
  static Result<CryptoKey> bytesToKey(const evp_md_st* digest, const uint8_t* salt, ByteView data, int iterations);
  explicit CryptoKey(SecretBytes keyAndIV) : keyAndIV_(std::move(keyAndIV)) {}
  SecretBytes keyAndIV_;
};

// The two keys of a version-1 master key, which is a password. Each object's record says which of them it needs.
struct ObjectEncryptorV1 {
  CryptoKey legacyKey;
  std::optional<CryptoKey> stretchedKey;  // absent where the salt is lost

  static Result<ObjectEncryptorV1> withMasterKey(ByteView masterKey, ByteView salt);
  Result<const CryptoKey*> key(bool stretchEncryptionKey) const;
};

}  // namespace kiv
