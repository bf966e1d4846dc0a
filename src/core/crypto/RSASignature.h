#pragma once

#include <string_view>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// RSASSA-PKCS1-v1_5 over SHA-256, which JSON web tokens call RS256.
struct RSASignature {
  // The private key is PEM text, in the form of PKCS #1 or #8.
  static Result<Bytes> sign(ByteView data, std::string_view privateKeyPEM, std::string_view errorDomain);
};

}  // namespace kiv
