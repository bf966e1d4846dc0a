#include "core/crypto/RSASignature.h"

#include <openssl/evp.h>
#include <openssl/pem.h>

#include <memory>

namespace kiv {

Result<Bytes> RSASignature::sign(ByteView data, std::string_view privateKeyPEM, std::string_view errorDomain) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> text(
      BIO_new_mem_buf(privateKeyPEM.data(), static_cast<int>(privateKeyPEM.size())), BIO_free);
  char noPassphrase[] = "";  // without one, OpenSSL would ask at a terminal
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, noPassphrase), EVP_PKEY_free);
  if (!key || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA)
    return fail(errorDomain, -1, "failed to create RSA from private key");

  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  size_t length = static_cast<size_t>(EVP_PKEY_get_size(key.get()));
  Bytes signature(length);
  if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) != 1 ||
      EVP_DigestSign(context.get(), signature.data(), &length, data.data(), data.size()) != 1)
    return fail(errorDomain, -1, "RSA_sign failed");
  signature.resize(length);
  return signature;
}

}  // namespace kiv
