#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "core/base/Bytes.h"
#include "core/base/Result.h"
#include "core/crypto/SecretBytes.h"

struct evp_pkey_st;

namespace kiv {

// An RSA key: a pair, or only its public half. Never changes, so that any number of threads may use it.
//
// `errorDomain` is that of the class that uses the key; its text must outlive the key. Failures have the code -1, and
// say what OpenSSL says.
class RSAKey final {
 public:
  static Result<RSAKey> generate(std::string_view errorDomain);  // 4096 bits: takes seconds
  // Takes every form of PEM.
  static Result<RSAKey> privateKey(std::string_view pem, std::string_view errorDomain, ByteView passphrase = {});
  static Result<RSAKey> publicKey(std::string_view pem, std::string_view errorDomain);

  // In the form of PKCS #1, without a passphrase.
  Result<std::string> privateKeyPEM() const;
  Result<std::string> publicKeyPEM() const;

  // OAEP with SHA-1 and no label: the data must be at least 42 bytes shorter than the key.
  Result<Bytes> encrypt(ByteView data) const;
  Result<SecretBytes> decrypt(ByteView ciphertext) const;
  // PKCS #1 v1.5 over the data's SHA-256 digest, which JSON web tokens call RS256.
  Result<Bytes> signSHA256(ByteView data) const;

  bool hasSamePublicKey(const RSAKey& other) const;

 private:
  struct Deleter {
    void operator()(evp_pkey_st* key) const;
  };
  using Key = std::unique_ptr<evp_pkey_st, Deleter>;

  RSAKey(Key key, std::string_view errorDomain) : key_(std::move(key)), errorDomain_(errorDomain) {}
  Result<std::string> pem(int selection, std::string_view half) const;

  Key key_;
  std::string_view errorDomain_;
};

}  // namespace kiv
