#pragma once

#include <string>
#include <string_view>

#include "core/crypto/RSAKey.h"

namespace kiv {

// The envelope of each secret that agent and management service exchange: "KPEOV1", and behind it in Base64
//
//     0    4  N, big-endian
//     4    N  initialisation vector (16) and key (32), encrypted with the receiver's RSA key
//   4+N       the secret, encrypted with these two by AES-256-CBC with PKCS#7 padding
//
// There is no authentication: a change on the way goes unnoticed.
struct ProEncryptedObject {
  static constexpr std::string_view errorDomain = "ProEncryptedObjectErrorDomain";

  static Result<std::string> encrypt(ByteView data, const RSAKey& publicKey);
  static Result<SecretBytes> decrypt(std::string_view envelope, const RSAKey& privateKey);
};

}  // namespace kiv
