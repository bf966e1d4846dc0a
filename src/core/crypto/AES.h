#pragma once

#include <optional>

#include "core/base/Bytes.h"

namespace kiv {

// AES-256-CBC with PKCS#7 padding: a key of 32 bytes, an initialisation vector of 16.
inline constexpr size_t kAESBlock = 16;

// The ciphertext is 1 to 16 bytes longer than the plaintext; `into` needs room for 16 more, and may begin with the
// plaintext itself. The result is its length.
size_t aesEncrypt(ByteView key, ByteView iv, ByteView plaintext, ByteSpan into);
// `into` needs room for as much as the ciphertext, and may be the ciphertext itself. Nothing when the ciphertext has no
// valid padding, which is how a wrong key nearly always shows.
std::optional<size_t> aesDecrypt(ByteView key, ByteView iv, ByteView ciphertext, ByteSpan into);

}  // namespace kiv
