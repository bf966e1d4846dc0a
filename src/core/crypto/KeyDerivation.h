#pragma once

#include <string_view>

#include "core/crypto/Digest.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// PBKDF2 with HMAC of the digest. 200,000 iterations take about a tenth of a second.
SecretBytes pbkdf2(Digest::Kind digest, std::string_view password, ByteView salt, int iterations, size_t length);

}  // namespace kiv
