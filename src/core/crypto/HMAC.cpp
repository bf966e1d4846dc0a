#include "core/crypto/HMAC.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <new>

namespace kiv {

namespace {

// One context per thread: contexts made per message slow all threads down (see Digest::of).
class Context {
 public:
  Context() {
    EVP_MAC* mac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    context_ = EVP_MAC_CTX_new(mac);
    EVP_MAC_free(mac);
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                     OSSL_PARAM_construct_end()};
    if (!context_ || !EVP_MAC_CTX_set_params(context_, parameters)) throw std::bad_alloc();
  }
  ~Context() { EVP_MAC_CTX_free(context_); }

  bool setKey(ByteView key) {
    static constexpr uint8_t kNone = 0;  // with a null pointer, the previous key would stay
    return EVP_MAC_init(context_, key.empty() ? &kNone : key.data(), key.size(), nullptr);
  }
  bool update(ByteView bytes) { return EVP_MAC_update(context_, bytes.data(), bytes.size()); }
  bool finish(ByteSpan into) { return EVP_MAC_final(context_, into.data(), nullptr, into.size()); }

 private:
  EVP_MAC_CTX* context_;
};

}  // namespace

std::array<uint8_t, 32> hmacSHA256(ByteView key, std::initializer_list<ByteView> message) {
  thread_local Context context;
  std::array<uint8_t, 32> result;
  bool good = context.setKey(key);
  for (ByteView part : message) good = good && context.update(part);
  good = good && context.finish(result);
  // The context lives as long as the thread, and should not keep the key in memory.
  good = context.setKey({}) && good;
  if (!good) throw std::bad_alloc();
  return result;
}

bool equalInConstantTime(ByteView a, ByteView b) {
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace kiv
