#pragma once

#include <optional>

#include "core/base/Bytes.h"

namespace kiv {

// AES-256-CBC with PKCS#7 padding: a key of 32 bytes, an initialisation vector of 16.
inline constexpr size_t kAESBlock = 16;

// Returns the length of the ciphertext, which is 1 to 16 bytes longer than the plaintext. `into` needs room for 16
// bytes more than the plaintext has, and may begin with the plaintext itself.
size_t aesEncrypt(ByteView key, ByteView iv, ByteView plaintext, ByteSpan into);
// Returns the length of the plaintext; nothing when the padding is not valid, which is how a wrong key nearly always
// shows. `into` needs as much room as the ciphertext, and may be the ciphertext itself.
std::optional<size_t> aesDecrypt(ByteView key, ByteView iv, ByteView ciphertext, ByteSpan into);

}  // namespace kiv
