#include "core/codec/Compression.h"

#include <fmt/format.h>

#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"

namespace kiv {

static std::unexpected<Error> unknownType(int32_t compressionType) {
  return fail("CompressionErrorDomain", -1, fmt::format("unknown compression type {}", compressionType));
}

Result<Bytes> compress(ByteView data, int32_t compressionType) {
  if (compressionType == kNotCompressed) return Bytes(data.begin(), data.end());
  if (compressionType == kGzipCompressed) return gzipDeflate(data);
  if (compressionType == kLZ4Compressed) return LZ4Compressor::lz4Deflate(data);
  return unknownType(compressionType);
}

Result<Bytes> uncompress(ByteView data, int32_t compressionType) {
  if (compressionType == kNotCompressed) return Bytes(data.begin(), data.end());
  if (compressionType == kGzipCompressed) return gzipInflate(data);
  if (compressionType == kLZ4Compressed) return LZ4Compressor::lz4Inflate(data);
  return unknownType(compressionType);
}

Result<ByteView> uncompress(ByteView data, int32_t compressionType, Buffer& into) {
  uint64_t length = 0;
  if (compressionType == kNotCompressed) return data;
  if (compressionType == kGzipCompressed)
    length = TRY(gzipInflate(data, into));
  else if (compressionType == kLZ4Compressed)
    length = TRY(LZ4Compressor::lz4Inflate(data, into));
  else
    return unknownType(compressionType);
  return into.first(length);
}

}  // namespace kiv
