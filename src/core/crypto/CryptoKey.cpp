/*
 * Derives a 32-byte AES key and a 16-byte initialisation vector from a password, and encrypts or
 * decrypts whole buffers with them. Both password factories end in bytesToKey, one after
 * stretching the password with PBKDF2, the other with the password as it stands. ObjectEncryptorV1
 * keeps the results of both for one master key, and its key() picks one for each object.
 */
#include "core/crypto/CryptoKey.h"

#include <openssl/evp.h>

#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/crypto/AES.h"
#include "core/crypto/KeyDerivation.h"

namespace kiv {

static constexpr size_t kKeyLength = 32, kSaltLength = 8;

Result<CryptoKey> CryptoKey::bytesToKey(const evp_md_st* digest, const uint8_t* salt, ByteView data, int iterations) {
  SecretBytes keyAndIV(kKeyLength + kAESBlock);
  // The library writes the vector straight behind the key, so one buffer of 48 bytes holds both,
  // but it returns the length of the key alone.
  const int length = EVP_BytesToKey(EVP_aes_256_cbc(), digest, salt, data.data(), static_cast<int>(data.size()),
                                    iterations, keyAndIV.data(), keyAndIV.data() + kKeyLength);
  if (length != int{kKeyLength}) return fail(errorDomain, -1, "invalid key length -- should be 32 bytes");
  return CryptoKey(std::move(keyAndIV));
}

static std::unexpected<Error> missingPassword() {
  return fail(CryptoKey::errorDomain, code::kWrongPassword, "missing encryption password");
}

Result<CryptoKey> CryptoKey::withPassword(std::string_view password, ByteView salt) {
  if (password.empty()) return missingPassword();
  if (!salt.empty() && salt.size() != kSaltLength) return fail(errorDomain, -1, "salt must be 8 bytes or nil");
  if (salt.empty()) LOG_WARN("NULL salt value for CryptoKey");
  password = password.substr(0, password.find('\0'));  // the first release read a password up to its first zero byte
  // These 48 bytes are not the key yet: bytesToKey hashes them another 1000 rounds with the same
  // salt. Changing either step gives another key, and existing objects no longer open.
  const SecretBytes data = pbkdf2(Digest::Kind::sha1, password, salt, 1000, kKeyLength + kAESBlock);
  return bytesToKey(EVP_sha1(), salt.empty() ? nullptr : salt.data(), data, 1000);
}

Result<CryptoKey> CryptoKey::legacyWithPassword(std::string_view password) {
  if (password.empty()) return missingPassword();
  return bytesToKey(EVP_md5(), nullptr, bytesOf(password), 1);
}

size_t CryptoKey::encrypt(ByteView plaintext, ByteSpan into) const {
  const ByteView key = keyAndIV_;
  // Empty input stays empty instead of becoming a block of padding, and decrypt mirrors this.
  return plaintext.empty() ? 0 : aesEncrypt(key.first(kKeyLength), key.subspan(kKeyLength), plaintext, into);
}

Result<size_t> CryptoKey::decrypt(ByteView ciphertext, ByteSpan into) const {
  if (ciphertext.empty()) return 0;
  const ByteView key = keyAndIV_;
  const auto length = aesDecrypt(key.first(kKeyLength), key.subspan(kKeyLength), ciphertext, into);
  if (!length) return fail(errorDomain, code::kWrongPassword, "EVP_DecryptFinal: bad decrypt");
  return *length;
}

Result<ObjectEncryptorV1> ObjectEncryptorV1::withMasterKey(ByteView masterKey, ByteView salt) {
  const std::string_view password = textOf(masterKey);
  if (!isUTF8(password)) return missingPassword();
  auto legacyKey = TRY(CryptoKey::legacyWithPassword(password));
  ObjectEncryptorV1 keys{std::move(legacyKey)};
  if (!salt.empty()) keys.stretchedKey = TRY(CryptoKey::withPassword(password, salt));
  return keys;
}

Result<const CryptoKey*> ObjectEncryptorV1::key(bool stretchEncryptionKey) const {
  if (!stretchEncryptionKey) return &legacyKey;
  if (!stretchedKey) return fail(CryptoKey::errorDomain, -1, "the salt of the encryption key is lost");
  // The pointer leads into this struct and is valid only as long as the struct is.
  return &*stretchedKey;
}

}  // namespace kiv
