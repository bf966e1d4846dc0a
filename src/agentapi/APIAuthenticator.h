#pragma once

#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Settings.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// Headers of requests, replies and handshakes of the push channel.
namespace apiheader {
inline constexpr const char* kClientUUID = "X-Kiv-ClientUUID";
inline constexpr const char* kDateSeconds = "X-Kiv-Date-Seconds";  // whole seconds since 1970
inline constexpr const char* kSharedSecret = "X-Kiv-Shared-Secret";
inline constexpr const char* kHMAC = "X-Kiv-HMAC";
}  // namespace apiheader

// Signs and encrypts what the agent and its clients say to each other. Its 64 bytes are an AES-256 key and a key for
// HMAC-SHA256. Immutable; any number of threads may use it.
//
// A message is signed as it travels:  HMAC(date text, IV of 16 bytes, ciphertext)
class APIAuthenticator final {
 public:
  static constexpr std::string_view errorDomain = "APIAuthenticatorErrorDomain";

  // Deriving the key takes a tenth of a second.
  static Result<APIAuthenticator> withAppPassword(std::string_view appPassword = settings::kDefaultAppPassword);
  static Result<APIAuthenticator> withDerivedAppPassword(ByteView derivedAppPassword);

  const SecretBytes& derivedAppPassword() const { return derivedAppPassword_; }  // 64 bytes

  // The encrypted body, if there is one, is part of what is signed.
  std::string base64HMAC(std::string_view dateString, ByteView encryptedBody = {}) const;
  // Compares in constant time.
  bool isValidHMAC(std::string_view base64HMAC, std::string_view dateString, ByteView encryptedBody = {}) const;

  // In place, since some replies are long. Never empty: 32 bytes for no text.
  std::string encrypt(std::string text) const;
  Result<Bytes> decrypt(ByteView message) const;

 private:
  explicit APIAuthenticator(SecretBytes derivedAppPassword) : derivedAppPassword_(std::move(derivedAppPassword)) {}
  ByteView cipherKey() const { return ByteView(derivedAppPassword_).first(32); }
  ByteView hmacKey() const { return ByteView(derivedAppPassword_).subspan(32); }

  SecretBytes derivedAppPassword_;
};

}  // namespace kiv
