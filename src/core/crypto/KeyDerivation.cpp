/*
 * Stretches a password and salt into a secret of the requested length with OpenSSL's PBKDF2, which
 * takes its sizes as int, hence the casts.
 */
#include "core/crypto/KeyDerivation.h"

#include <openssl/evp.h>

#include <new>

namespace kiv {

SecretBytes pbkdf2(Digest::Kind digest, std::string_view password, ByteView salt, int iterations, size_t length) {
  SecretBytes key(length);
  if (!PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), salt.data(), static_cast<int>(salt.size()),
                         iterations, Digest::algorithm(digest), static_cast<int>(length), key.data()))
    throw std::bad_alloc();  // nothing else can fail here
  return key;
}

}  // namespace kiv
