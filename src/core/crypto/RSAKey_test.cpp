#include "core/crypto/RSAKey.h"

#include <gtest/gtest.h>

#include "core/crypto/Encoding.h"
#include "core/crypto/ProEncryptedObject.h"

namespace kiv {
namespace {

constexpr std::string_view kDomain = "TestErrorDomain";

// Making a key takes seconds, so all tests share one.
const RSAKey& key() {
  static const RSAKey made = RSAKey::generate(kDomain).value();
  return made;
}

TEST(RSAKey, GoesThroughTextInTheFormOfPKCS1) {
  const std::string pair = key().privateKeyPEM().value(), half = key().publicKeyPEM().value();
  EXPECT_TRUE(pair.starts_with("-----BEGIN RSA PRIVATE KEY-----\n")) << pair.substr(0, 40);
  EXPECT_TRUE(half.starts_with("-----BEGIN RSA PUBLIC KEY-----\n")) << half;

  const RSAKey sender = RSAKey::publicKey(half, kDomain).value(), receiver = RSAKey::privateKey(pair, kDomain).value();
  EXPECT_TRUE(sender.hasSamePublicKey(receiver));
  for (const size_t length : {0u, 1u, 512u - 42}) {
    const Bytes data(length, 7), ciphertext = sender.encrypt(data).value();
    EXPECT_EQ(ciphertext.size(), 512u);
    EXPECT_EQ(receiver.decrypt(ciphertext).value(), secretBytes(data)) << length;
  }
  EXPECT_TRUE(sender.encrypt(Bytes(512 - 41)).error().description().starts_with("EVP_PKEY_encrypt: rsa routines, "));
  EXPECT_EQ(receiver.signSHA256(bytesOf("text")).value(), key().signSHA256(bytesOf("text")).value());
}

TEST(RSAKey, SaysWhyAKeyIsNoUse) {
  // A key on an elliptic curve.
  constexpr std::string_view kOther = "-----BEGIN PUBLIC KEY-----\n"
                                      "MCowBQYDK2VwAyEAGb9ECWmEzf6FQbrBZ9w7lshQhqowtrbLDFw4rXAxZuE=\n"
                                      "-----END PUBLIC KEY-----\n";
  for (const std::string_view pem : {std::string_view("no key"), std::string_view(), kOther}) {
    const auto error = RSAKey::publicKey(pem, kDomain).error();
    EXPECT_EQ(error.domain(), kDomain);
    EXPECT_TRUE(error.description().starts_with("failed to load RSA public key: ")) << error.description();
  }
  EXPECT_FALSE(RSAKey::privateKey(key().publicKeyPEM().value(), kDomain));
}

TEST(ProEncryptedObject, KeepsSecrets) {
  for (const size_t length : {0u, 15u, 16u}) {
    const Bytes secret(length, 7);
    const std::string envelope = ProEncryptedObject::encrypt(secret, key()).value();
    EXPECT_NE(envelope, ProEncryptedObject::encrypt(secret, key()).value());
    EXPECT_EQ(decodeBase64(envelope.substr(6)).size(), 4 + 512 + (length / 16 + 1) * 16);
    EXPECT_EQ(ProEncryptedObject::decrypt(envelope, key()).value(), secretBytes(secret));
  }
}

TEST(ProEncryptedObject, RefusesWhatIsDamaged) {
  const Bytes payload = decodeBase64(ProEncryptedObject::encrypt(bytesOf("secret"), key()).value().substr(6));
  const auto openChanged = [&](auto&& change) {
    Bytes changed = payload;
    change(changed);
    return ProEncryptedObject::decrypt("KPEOV1" + encodeBase64(changed), key()).error();
  };
  EXPECT_EQ(ProEncryptedObject::decrypt("KPEO", key()).error().description(), "invalid ProEncryptedObject header");
  EXPECT_EQ(openChanged([](Bytes& bytes) { bytes.resize(3); }).code(), -4);
  EXPECT_EQ(openChanged([](Bytes& bytes) { bytes[0] = 0xff; }).code(), -1);
  EXPECT_TRUE(openChanged([](Bytes& bytes) { bytes[100] ^= 1; }).description().starts_with("EVP_PKEY_decrypt: "));
  EXPECT_EQ(openChanged([](Bytes& bytes) { bytes.pop_back(); }).description(),
            "failed to decrypt object data: alignment error");
  EXPECT_EQ(openChanged([](Bytes& bytes) { bytes.resize(bytes.size() - 16); }).description(),
            "failed to decrypt object data: decode error");
}

}  // namespace
}  // namespace kiv
