#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// Opens the key files of earlier programs. Their forms differ in the header and in what the keys are:
//
//   header | 8 salt | 32 HMAC-SHA256 of everything behind it | 16 IV | AES-256-CBC: the keys
//
// A wrong password is code::kWrongPassword, any other failure -1, both of KeySetErrorDomain. Takes about a tenth of a
// second.
Result<SecretBytes> unlockKeys(ByteView file, std::string_view header, std::string_view password);

}  // namespace kiv
