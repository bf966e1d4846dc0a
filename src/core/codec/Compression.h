#pragma once

#include "core/base/Result.h"
#include "core/io/Buffer.h"

namespace kiv {

// How a stored object is compressed, as its record says it. The numbers are part of the format; any other is an error.
enum CompressionType : int32_t { kNotCompressed = 0, kGzipCompressed = 1, kLZ4Compressed = 2 };

// Into a buffer, which is grown as needed; what is not compressed stays where it is. The result is the plaintext.
Result<ByteView> uncompress(ByteView data, int32_t compressionType, Buffer& into);

}  // namespace kiv
