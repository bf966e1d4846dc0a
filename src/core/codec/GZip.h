#pragma once

#include "core/base/Result.h"
#include "core/io/Buffer.h"

namespace kiv {

// Empty data gives empty data, both ways. More than 2 GB is refused, as input and as inflated data.
Result<Bytes> gzipDeflate(ByteView data);
// Takes gzip and zlib streams.
Result<Bytes> gzipInflate(ByteView compressed);
// Writes into a buffer, which is grown as needed, and returns the length written. More than `most` bytes are refused.
Result<uint64_t> gzipInflate(ByteView compressed, Buffer& into, uint64_t most = INT_MAX);

}  // namespace kiv
