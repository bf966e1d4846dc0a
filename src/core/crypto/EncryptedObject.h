#pragma once

#include <string.h>

#include <array>
#include <optional>
#include <string_view>

#include "core/crypto/CryptoKey.h"
#include "core/crypto/KeySet.h"

// The envelope of every object in an encrypted backup set, shared by Encryptor and Decryptor:
//
//     0   4  "KIVO"
//     4  32  HMAC-SHA256 of everything behind it, under the key set's HMAC key
//    36  16  master IV
//    52  64  data IV and session key, encrypted with the key set's encryption key and the master IV
//   116      the object, encrypted with the session key and the data IV
//
// Both encryptions are AES-256-CBC with PKCS#7 padding. Key sets of version 1 know no envelope: their objects are
// encrypted with keys made from a password, and nothing else.
namespace kiv {

inline constexpr size_t encryptedBlobHeaderLength = 116;

// The random values in one object's envelope. With the same values, the object gives the same bytes again.
struct ObjectKeys {
  std::array<uint8_t, 64> bytes;  // master IV, data IV, session key

  ~ObjectKeys() { explicit_bzero(bytes.data(), bytes.size()); }
  ByteView masterIV() const { return ByteView(bytes).first(16); }
  ByteView dataIV() const { return ByteView(bytes).subspan(16, 16); }
  ByteView symmetricKey() const { return ByteView(bytes).subspan(32); }
  ByteView dataIVAndSymmetricKey() const { return ByteView(bytes).subspan(16); }
};

namespace envelope {
inline constexpr std::string_view kMagic = "KIVO";
inline constexpr size_t kHMACAt = 4, kHMACLength = 32, kMasterIVAt = 36, kMetadataAt = 52, kMetadataLength = 64;

// The keys of a version-1 set; nothing for others. Fails when the set cannot encrypt or decrypt.
Result<std::optional<ObjectEncryptorV1>> versionOneKeys(const KeySet* keySet, std::string_view errorDomain);
}  // namespace envelope

}  // namespace kiv
