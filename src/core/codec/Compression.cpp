/*
 * Picks the inflater by the stored type number and returns a view of the plaintext: in the
 * caller's buffer, or the input itself when nothing was compressed.
 */
#include "core/codec/Compression.h"

#include <fmt/format.h>

#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {

Result<ByteView> uncompress(ByteView data, int32_t compressionType, Buffer& into) {
  uint64_t length = 0;
  if (compressionType == kNotCompressed) return data;
  if (compressionType == kGzipCompressed)
    length = TRY(gzipInflate(data, into));
  else if (compressionType == kLZ4Compressed)
    length = TRY(LZ4Compressor::lz4Inflate(data, into));
  else
    return fail("CompressionErrorDomain", -1, fmt::format("unknown compression type {}", compressionType));
  // The buffer may be larger than the plaintext, so the view ends at the inflated length.
  return into.first(length);
}

}  // namespace kiv
