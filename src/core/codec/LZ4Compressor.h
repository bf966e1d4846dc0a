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
  // Writes into a buffer from `start` on, grows it as needed, and returns the length written.
  static Result<uint64_t> lz4Deflate(ByteView plaintext, Buffer& into, uint64_t start = 0);
  static Result<uint64_t> lz4Inflate(ByteView compressed, Buffer& into, uint64_t most = INT_MAX);  // more is an error
  // Inflates data that lies in the buffer itself, and is overwritten.
  static Result<uint64_t> lz4InflateInPlace(ByteView compressed, Buffer& buffer, uint64_t most = INT_MAX);
};

}  // namespace kiv
