/*
 * Turns an app password, or a key derived from one earlier, into 64 bytes, of which the first half
 * encrypts and the second half signs. Encryption and signing are separate steps: a caller encrypts
 * a body first and then passes the result to base64HMAC(), and a receiver checks with
 * isValidHMAC() before it decrypts. decrypt() itself checks no signature.
 */
#include "agentapi/APIAuthenticator.h"

#include <cstring>

#include "core/crypto/AES.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/HMAC.h"
#include "core/crypto/KeyDerivation.h"
#include "core/crypto/Random.h"

namespace kiv {

Result<APIAuthenticator> APIAuthenticator::withAppPassword(std::string_view appPassword) {
  const auto salt = hexStringToData(settings::kApiKeySalt);
  // 16 hexadecimal digits give the 8 bytes wanted here.
  if (!salt || salt->size() != 8) return fail(errorDomain, -1, "error deriving key from app password");
  return APIAuthenticator(pbkdf2(Digest::Kind::sha1, appPassword, *salt, 200'000, 64));
}

Result<APIAuthenticator> APIAuthenticator::withDerivedAppPassword(ByteView derivedAppPassword) {
  // A longer key is cut to 64 bytes, which keeps the HMAC key, all that follows byte 32, at 32
  // bytes.
  if (derivedAppPassword.size() < 64) return fail(errorDomain, -1, "invalid derived app password");
  return APIAuthenticator(secretBytes(derivedAppPassword.first(64)));
}

std::string APIAuthenticator::base64HMAC(std::string_view dateString, ByteView encryptedBody) const {
  return encodeBase64(hmacSHA256(hmacKey(), {bytesOf(dateString), encryptedBody}));
}

bool APIAuthenticator::isValidHMAC(std::string_view base64HMAC, std::string_view dateString,
                                   ByteView encryptedBody) const {
  return equalInConstantTime(bytesOf(base64HMAC), bytesOf(this->base64HMAC(dateString, encryptedBody)));
}

std::string APIAuthenticator::encrypt(std::string text) const {
  const size_t length = text.size();
  // Room for the worst case: padding adds 1 to 16 bytes. Two characters grow to 34 bytes here and
  // end as 16 + 16 = 32; sixteen characters end as 16 + 32 = 48.
  text.append(2 * kAESBlock, '\0');  // for the IV and the padding
  const ByteSpan message(reinterpret_cast<uint8_t*>(text.data()), text.size());
  const ByteSpan iv = message.first(kAESBlock), rest = message.subspan(kAESBlock);
  // The text must move out of the way before the IV overwrites its start. Source and target
  // overlap once the text is longer than a block, hence memmove.
  std::memmove(rest.data(), message.data(), length);
  fillWithRandomBytes(iv);
  text.resize(kAESBlock + aesEncrypt(cipherKey(), iv, rest.first(length), rest));
  return text;
}

Result<Bytes> APIAuthenticator::decrypt(ByteView message) const {
  if (message.size() >= kAESBlock) {
    const ByteView ciphertext = message.subspan(kAESBlock);
    Bytes plaintext(ciphertext.size());
    if (const auto length = aesDecrypt(cipherKey(), message.first(kAESBlock), ciphertext, plaintext)) {
      // The buffer was as long as the ciphertext; this drops the padding.
      plaintext.resize(*length);
      return plaintext;
    }
  }
  return fail(errorDomain, -1, "decrypt request body: error -1");
}

}  // namespace kiv
