#include "core/crypto/AES.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cassert>
#include <new>

namespace kiv {

namespace {

constexpr size_t kKeyLength = 32;
constexpr uint8_t kZeros[kKeyLength] = {};

// One context per thread and direction: contexts made per message slow all threads down (see Digest::of).
class Context {
 public:
  explicit Context(bool encrypts) : context_(EVP_CIPHER_CTX_new()) {
    if (!context_ || !EVP_CipherInit_ex2(context_, EVP_aes_256_cbc(), kZeros, kZeros, encrypts, nullptr))
      throw std::bad_alloc();
  }
  ~Context() { EVP_CIPHER_CTX_free(context_); }

  std::optional<size_t> run(ByteView key, ByteView iv, ByteView from, ByteSpan into) {
    assert(key.size() == kKeyLength && iv.size() == kAESBlock);
    const auto length = start(key.data(), iv.data()) ? process(from, into.data()) : std::nullopt;
    if (!length) ERR_clear_error();  // an error left behind would look like one of this thread's next TLS connection
    start(kZeros, kZeros);           // the context outlives the key's owner, and must not keep the key
    return length;
  }

 private:
  bool start(const uint8_t* key, const uint8_t* iv) {
    return EVP_CipherInit_ex2(context_, nullptr, key, iv, -1, nullptr);
  }
  std::optional<size_t> process(ByteView from, uint8_t* into) {
    uint8_t* next = into;
    int length = 0;
    while (!from.empty()) {
      const size_t piece = std::min<size_t>(from.size(), 1 << 30);  // the library counts in int
      if (!EVP_CipherUpdate(context_, next, &length, from.data(), static_cast<int>(piece))) return std::nullopt;
      next += length;
      from = from.subspan(piece);
    }
    if (!EVP_CipherFinal_ex(context_, next, &length)) return std::nullopt;
    return static_cast<size_t>(next + length - into);
  }

  EVP_CIPHER_CTX* context_;
};

}  // namespace

size_t aesEncrypt(ByteView key, ByteView iv, ByteView plaintext, ByteSpan into) {
  assert(into.size() >= plaintext.size() + kAESBlock);
  thread_local Context context(true);
  const auto length = context.run(key, iv, plaintext, into);
  if (!length) throw std::bad_alloc();  // nothing else can fail here
  return *length;
}

std::optional<size_t> aesDecrypt(ByteView key, ByteView iv, ByteView ciphertext, ByteSpan into) {
  assert(into.size() >= ciphertext.size());
  thread_local Context context(false);
  return context.run(key, iv, ciphertext, into);
}

}  // namespace kiv
