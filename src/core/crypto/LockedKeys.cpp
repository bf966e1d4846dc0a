/*
 * Opens a password-protected key file under a caller's header and returns the decrypted keys
 * unparsed. The HMAC is checked before decryption, and both keys come from one PBKDF2 result: the
 * first 32 bytes decrypt, the last 32 authenticate.
 */
#include "core/crypto/LockedKeys.h"

#include "core/crypto/AES.h"
#include "core/crypto/HMAC.h"
#include "core/crypto/KeyDerivation.h"
#include "core/crypto/KeySet.h"

namespace kiv {

Result<SecretBytes> unlockKeys(ByteView file, std::string_view header, std::string_view password) {
  constexpr size_t kSaltLength = 8, kHMACLength = 32;
  // Strictly more than the fixed fields, so at least one byte of ciphertext follows and no subspan
  // below runs past the end.
  if (file.size() <= header.size() + kSaltLength + kHMACLength + kAESBlock)
    return fail(KeySet::errorDomain, -1, "not enough bytes in encrypted key set data");
  if (!textOf(file).starts_with(header))
    return fail(KeySet::errorDomain, -1, "invalid header for encrypted key set data");
  file = file.subspan(header.size());
  const ByteView salt = file.first(kSaltLength), hmac = file.subspan(kSaltLength, kHMACLength);
  const ByteView body = file.subspan(kSaltLength + kHMACLength);

  // SHA-1 serves the derivation only; the HMAC over the body is SHA-256.
  const SecretBytes derived = pbkdf2(Digest::Kind::sha1, password, salt, 200'000, 64);
  if (!equalInConstantTime(hmacSHA256(ByteView(derived).subspan(32), {body}), hmac))
    return fail(KeySet::errorDomain, code::kWrongPassword, "incorrect password");
  SecretBytes keys(body.size() - kAESBlock);
  const auto length = aesDecrypt(ByteView(derived).first(32), body.first(kAESBlock), body.subspan(kAESBlock), keys);
  if (!length)
    return fail(KeySet::errorDomain, code::kWrongPassword, "failed to decrypt the encrypted master key data");
  // Cuts off the room that the padding took.
  keys.resize(*length);
  return keys;
}

}  // namespace kiv
