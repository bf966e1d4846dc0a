#pragma once

#include <string_view>

#include "core/base/Result.h"
#include "core/io/Buffer.h"

namespace kiv {

// The compressed form of stored objects: the plaintext's length (32 bits, big-endian, below 2^31), then one LZ4 block.
// Nothing at all for an empty plaintext. Works in the calling thread; no state.
//
// The bytes are part of the format: providers' checksums are compared with objects compressed again.
struct LZ4Compressor {
  static constexpr std::string_view errorDomain = "LZ4ErrorDomain";

  static Result<Bytes> lz4Deflate(ByteView plaintext);
  static Result<Bytes> lz4Inflate(ByteView compressed);
  // Into a buffer, which is grown as needed. The result is the length written, from `start` on.
  static Result<uint64_t> lz4Deflate(ByteView plaintext, Buffer& into, uint64_t start = 0);
  static Result<uint64_t> lz4Inflate(ByteView compressed, Buffer& into, uint64_t most = INT_MAX);  // else it fails
  // The same for what lies in that buffer, and is lost.
  static Result<uint64_t> lz4InflateInPlace(ByteView compressed, Buffer& buffer, uint64_t most = INT_MAX);
};

}  // namespace kiv
