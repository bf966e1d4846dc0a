/*
 * Encrypts data for the holder of an RSA private key. Each call draws a fresh IV and AES key,
 * encrypts the data with them and the pair with the public key, and packs both behind a text
 * header as base64. Decryption unpacks in the same order, so the two methods must agree on the
 * layout.
 */
#include "core/crypto/ProEncryptedObject.h"

#include "core/crypto/AES.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/io/FieldIO.h"

namespace kiv {
namespace {

constexpr std::string_view kMagic = "KPEOV1";
// 16 bytes of IV, then 32 of key.
constexpr size_t kMaterialLength = 48;  // initialisation vector and key

}  // namespace

Result<std::string> ProEncryptedObject::encrypt(ByteView data, const RSAKey& publicKey) {
  SecretBytes material(kMaterialLength);
  fillWithRandomBytes(material);
  const ByteView iv = ByteView(material).first(kAESBlock), key = ByteView(material).subspan(kAESBlock);
  const Bytes keyBlock = TRY(publicKey.encrypt(material));

  Bytes payload;
  // The length goes first because the size of the key block depends on the RSA key.
  IntegerIO::writeUInt32(static_cast<uint32_t>(keyBlock.size()), payload);
  payload.insert(payload.end(), keyBlock.begin(), keyBlock.end());
  const size_t begin = payload.size();
  // Makes room for the longest padding. With a 256-byte key block, begin is 260; 100 bytes of data
  // get 116 bytes of room, of which the padded ciphertext keeps 112.
  payload.resize(begin + data.size() + kAESBlock);
  payload.resize(begin + aesEncrypt(key, iv, data, ByteSpan(payload).subspan(begin)));
  return std::string(kMagic) + encodeBase64(payload);
}

Result<SecretBytes> ProEncryptedObject::decrypt(std::string_view envelope, const RSAKey& privateKey) {
  if (!envelope.starts_with(kMagic)) return fail(errorDomain, -1, "invalid ProEncryptedObject header");
  const Bytes payload = decodeBase64(envelope.substr(kMagic.size()));
  DataInputStream stream(payload, "encrypted object data");
  const uint32_t keyBlockLength = TRY(IntegerIO::readUInt32(stream));
  // The length comes from the input, so it is compared with what is left before first() and
  // subspan() rely on it.
  if (keyBlockLength > stream.rest().size()) return fail(errorDomain, -1, "the encrypted object data ends in its key");
  const ByteView keyBlock = stream.rest().first(keyBlockLength), ciphertext = stream.rest().subspan(keyBlockLength);

  const SecretBytes material = TRY(privateKey.decrypt(keyBlock));
  if (material.size() < kMaterialLength) return fail(errorDomain, -1, "the key of the encrypted object is too short");
  const ByteView iv = ByteView(material).first(kAESBlock), key = ByteView(material).subspan(kAESBlock, 32);
  SecretBytes data(ciphertext.size());
  const auto length = aesDecrypt(key, iv, ciphertext, data);
  // The remainder only chooses the message: ciphertext in CBC mode is a whole number of blocks.
  if (!length)
    return fail(errorDomain, -1,
                std::string("failed to decrypt object data: ") +
                    (ciphertext.size() % kAESBlock ? "alignment error" : "decode error"));
  data.resize(*length);
  return data;
}

}  // namespace kiv
