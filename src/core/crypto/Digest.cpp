/*
 * Computes MD5, SHA-1 and SHA-256 digests over pieces, streams or whole messages. Each Digest owns
 * one library context, which finish() leaves ready for the next message; of() relies on this to
 * reuse its contexts.
 */
#include "core/crypto/Digest.h"

#include <openssl/evp.h>

#include <algorithm>
#include <new>

namespace kiv {

const EVP_MD* Digest::algorithm(Kind kind) {
  switch (kind) {
    case Kind::md5:
      return EVP_md5();
    case Kind::sha1:
      return EVP_sha1();
    case Kind::sha256:
      return EVP_sha256();
  }
  return nullptr;
}

void Digest::Free::operator()(EVP_MD_CTX* context) const {
  EVP_MD_CTX_free(context);
}

// With valid arguments the calls below fail for want of memory only.
Digest::Digest(Kind kind) : context_(EVP_MD_CTX_new()) {
  if (!context_ || !EVP_DigestInit_ex2(context_.get(), algorithm(kind), nullptr)) throw std::bad_alloc();
}

Digest& Digest::update(ByteView bytes) {
  if (!EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size())) throw std::bad_alloc();
  return *this;
}

// Reads pieces of at most 256 KiB: with atMost at 300 KiB, first 256 and then 44. When a read
// fails, the bytes before it are already part of the digest.
Result<uint64_t> Digest::update(InputStream& stream, uint64_t atMost) {
  constexpr size_t kPiece = 256 << 10;
  const auto piece = std::make_unique_for_overwrite<uint8_t[]>(kPiece);
  uint64_t total = 0;
  while (total < atMost) {
    const size_t count = TRY(stream.read({piece.get(), std::min<uint64_t>(kPiece, atMost - total)}));
    if (count == 0) break;
    update({piece.get(), count});
    total += count;
  }
  return total;
}

Bytes Digest::finish() {
  Bytes digest(static_cast<size_t>(EVP_MD_CTX_get_size(context_.get())));
  // Starting again without naming an algorithm keeps the one the context has.
  if (!EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) ||
      !EVP_DigestInit_ex2(context_.get(), nullptr, nullptr))
    throw std::bad_alloc();
  return digest;
}

Bytes Digest::of(Kind kind, std::initializer_list<ByteView> message) {
  // The order must be that of Kind's enumerators, as the kind is the index.
  thread_local Digest digests[] = {Digest(Kind::md5), Digest(Kind::sha1), Digest(Kind::sha256)};
  Digest& digest = digests[static_cast<size_t>(kind)];
  for (ByteView part : message) digest.update(part);
  return digest.finish();
}

}  // namespace kiv
