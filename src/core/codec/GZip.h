#pragma once

#include "core/base/Result.h"
#include "core/io/Buffer.h"

namespace kiv {

// Empty data stays empty, both ways. More than 2 GB is refused, on either side.
Result<Bytes> gzipDeflate(ByteView data);
// Takes gzip and zlib streams.
Result<Bytes> gzipInflate(ByteView compressed);
// Into a buffer, which is grown as needed. The result is the length written. More than the most is refused.
Result<uint64_t> gzipInflate(ByteView compressed, Buffer& into, uint64_t most = INT_MAX);

}  // namespace kiv
