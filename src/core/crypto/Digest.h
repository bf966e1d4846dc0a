#pragma once

#include <initializer_list>
#include <memory>

#include "core/io/InputStream.h"

struct evp_md_ctx_st;
struct evp_md_st;

namespace kiv {

// A running digest, for data that comes in pieces.
class Digest final {
 public:
  enum class Kind { md5, sha1, sha256 };
  static const evp_md_st* algorithm(Kind kind);  // for the library's other calls

  explicit Digest(Kind kind);

  Digest& update(ByteView bytes);
  // The next bytes of a stream, up to its end. The result is how many there were.
  Result<uint64_t> update(InputStream& stream, uint64_t atMost = UINT64_MAX);
  Bytes finish();  // gives the digest, and begins a new one

  // The digest of one message, given in parts. Uses this thread's own context: contexts made per message share a
  // counter in the library, which triples the cost of small messages when eight threads work.
  static Bytes of(Kind kind, std::initializer_list<ByteView> message);

 private:
  struct Free {
    void operator()(evp_md_ctx_st* context) const;
  };
  std::unique_ptr<evp_md_ctx_st, Free> context_;
};

}  // namespace kiv
