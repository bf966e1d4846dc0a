#include "core/crypto/RSAKey.h"

#include <fmt/format.h>
#include <openssl/encoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <cstring>

namespace kiv {
namespace {

using Text = std::unique_ptr<BIO, decltype(&BIO_free)>;
using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// Errors in OpenSSL's queue belong to one call: an older one is not the reason for a failure, and one that is left
// behind would look like an error of this thread's next TLS connection.
struct OpenSSLErrors {
  OpenSSLErrors() { ERR_clear_error(); }
  ~OpenSSLErrors() { ERR_clear_error(); }

  std::unexpected<Error> failure(std::string_view domain, std::string_view what) const {
    const char* function = "";
    const auto code = ERR_get_error_all(nullptr, nullptr, &function, nullptr, nullptr);
    const auto text = [](const char* given) { return given && *given ? given : "unknown"; };
    return fail(domain, -1,
                fmt::format("{}: {}, {}, {}", what, text(ERR_lib_error_string(code)), text(function),
                            text(ERR_reason_error_string(code))));
  }
};

Text textToRead(std::string_view pem) {
  return {BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free};
}

// This callback is always given: without one, OpenSSL asks for the passphrase at a terminal.
int givePassphrase(char* into, int size, int, void* passphrase) {
  const ByteView bytes = *static_cast<const ByteView*>(passphrase);
  if (bytes.empty() || bytes.size() > static_cast<size_t>(size)) return -1;
  std::memcpy(into, bytes.data(), bytes.size());
  return static_cast<int>(bytes.size());
}

bool isRSA(const EVP_PKEY* key) {
  return key && EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA;
}

// Encrypts or decrypts, which take the same steps: `begin` and `finish` are the library's functions, `name` that of
// `finish`.
template <class Output, class Begin, class Finish>
Result<Output> run(EVP_PKEY* key, ByteView input, Begin begin, Finish finish, std::string_view errorDomain,
                   const std::string& name) {
  const OpenSSLErrors errors;
  const Context context(EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free);
  if (!context) return errors.failure(errorDomain, "EVP_PKEY_CTX_new");
  if (begin(context.get()) <= 0 || EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) <= 0 ||
      EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha1()) <= 0 ||
      EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), EVP_sha1()) <= 0)
    return errors.failure(errorDomain, name + "_init");
  Output output(static_cast<size_t>(EVP_PKEY_get_size(key)));
  size_t length = output.size();
  if (finish(context.get(), output.data(), &length, input.data(), input.size()) <= 0)
    return errors.failure(errorDomain, name);
  output.resize(length);
  return output;
}

}  // namespace

void RSAKey::Deleter::operator()(evp_pkey_st* key) const {
  EVP_PKEY_free(key);
}

Result<RSAKey> RSAKey::generate(std::string_view errorDomain) {
  const OpenSSLErrors errors;
  Key key(EVP_RSA_gen(4096));
  if (!key) return errors.failure(errorDomain, "failed to create RSA key");
  return RSAKey(std::move(key), errorDomain);
}

Result<RSAKey> RSAKey::privateKey(std::string_view pem, std::string_view errorDomain, ByteView passphrase) {
  const OpenSSLErrors errors;
  Key key(PEM_read_bio_PrivateKey(textToRead(pem).get(), nullptr, givePassphrase, &passphrase));
  if (!isRSA(key.get())) return errors.failure(errorDomain, "failed to load RSA private key");
  return RSAKey(std::move(key), errorDomain);
}

Result<RSAKey> RSAKey::publicKey(std::string_view pem, std::string_view errorDomain) {
  const OpenSSLErrors errors;
  ByteView none;
  Key key(PEM_read_bio_PUBKEY(textToRead(pem).get(), nullptr, givePassphrase, &none));
  if (!isRSA(key.get())) return errors.failure(errorDomain, "failed to load RSA public key");
  return RSAKey(std::move(key), errorDomain);
}

Result<std::string> RSAKey::pem(int selection, std::string_view half) const {
  const OpenSSLErrors errors;
  const std::unique_ptr<OSSL_ENCODER_CTX, decltype(&OSSL_ENCODER_CTX_free)> encoder(
      OSSL_ENCODER_CTX_new_for_pkey(key_.get(), selection, "PEM", "type-specific", nullptr), OSSL_ENCODER_CTX_free);
  unsigned char* written = nullptr;
  size_t length = 0;
  if (!encoder || !OSSL_ENCODER_to_data(encoder.get(), &written, &length))
    return errors.failure(errorDomain_, fmt::format("failed to extract RSA {} key", half));
  std::string text(textOf({written, length}));
  OPENSSL_clear_free(written, length);
  return text;
}

Result<std::string> RSAKey::privateKeyPEM() const {
  return pem(EVP_PKEY_KEYPAIR, "private");
}
Result<std::string> RSAKey::publicKeyPEM() const {
  return pem(EVP_PKEY_PUBLIC_KEY, "public");
}

Result<Bytes> RSAKey::encrypt(ByteView data) const {
  return run<Bytes>(key_.get(), data, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, errorDomain_, "EVP_PKEY_encrypt");
}
Result<SecretBytes> RSAKey::decrypt(ByteView ciphertext) const {
  return run<SecretBytes>(key_.get(), ciphertext, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, errorDomain_,
                          "EVP_PKEY_decrypt");
}

Result<Bytes> RSAKey::signSHA256(ByteView data) const {
  const OpenSSLErrors errors;
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  Bytes signature(static_cast<size_t>(EVP_PKEY_get_size(key_.get())));
  size_t length = signature.size();
  if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key_.get()) != 1 ||
      EVP_DigestSign(context.get(), signature.data(), &length, data.data(), data.size()) != 1)
    return errors.failure(errorDomain_, "RSA_sign failed");
  signature.resize(length);
  return signature;
}

bool RSAKey::hasSamePublicKey(const RSAKey& other) const {
  const OpenSSLErrors errors;
  return EVP_PKEY_eq(key_.get(), other.key_.get()) == 1;
}

}  // namespace kiv
