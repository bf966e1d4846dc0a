#include "core/codec/GZip.h"

#include <zlib.h>

#include <algorithm>
#include <climits>
#include <new>

namespace kiv {

static constexpr std::string_view kErrorDomain = "GunzipErrorDomain";
// zlib's "windowBits": 15 for the largest window, plus 16 for a gzip header, or 32 to take gzip and zlib headers.
static constexpr int kWriteGZip = 15 + 16, kReadEither = 15 + 32;

static Result<z_stream> streamOver(ByteView input) {
  if (input.size() > INT_MAX) return fail(kErrorDomain, -1, "gzip: input buffer too large");
  return z_stream{.next_in = const_cast<uint8_t*>(input.data()), .avail_in = static_cast<uInt>(input.size())};
}

Result<Bytes> gzipDeflate(ByteView data) {
  if (data.empty()) return Bytes();
  z_stream stream = TRY(streamOver(data));
  if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kWriteGZip, 8, Z_DEFAULT_STRATEGY) != Z_OK)
    throw std::bad_alloc();  // nothing else can fail here
  Bytes compressed(deflateBound(&stream, data.size()));
  stream.next_out = compressed.data();
  stream.avail_out = static_cast<uInt>(compressed.size());
  deflate(&stream, Z_FINISH);  // there is room for all of it
  compressed.resize(stream.total_out);
  deflateEnd(&stream);
  return compressed;
}

// `roomAfter(length)` gives free memory behind the first `length` bytes of the output, and may move them.
template <class RoomAfter>
static Result<uint64_t> inflateAll(ByteView compressed, uint64_t most, RoomAfter roomAfter) {
  if (compressed.empty()) return 0;
  z_stream stream = TRY(streamOver(compressed));
  if (inflateInit2(&stream, kReadEither) != Z_OK) throw std::bad_alloc();
  const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);
  int status = Z_OK;
  while (status == Z_OK) {
    const ByteSpan room = TRY(roomAfter(stream.total_out));
    stream.next_out = room.data();
    stream.avail_out = static_cast<uInt>(std::min<size_t>(room.size(), most + 1 - stream.total_out));
    status = inflate(&stream, Z_NO_FLUSH);
    // A few megabytes can inflate to more than the machine's memory.
    if (stream.total_out > most) return fail(kErrorDomain, -1, "gzip: data too large");
  }
  if (status != Z_STREAM_END) return fail(kErrorDomain, -1, "inflate failed");
  return stream.total_out;
}

Result<Bytes> gzipInflate(ByteView compressed) {
  Bytes data(compressed.size() + compressed.size() / 2);
  const uint64_t total = TRY(inflateAll(compressed, INT_MAX, [&](uint64_t length) -> Result<ByteSpan> {
    if (length == data.size()) data.resize(data.size() * 2);
    return ByteSpan(data).subspan(length);
  }));
  data.resize(total);
  return data;
}

Result<uint64_t> gzipInflate(ByteView compressed, Buffer& into, uint64_t most) {
  return inflateAll(compressed, std::min<uint64_t>(most, INT_MAX), [&](uint64_t length) -> Result<ByteSpan> {
    TRY(into.growToAtLeast(length + 1));
    return into.span().subspan(length);
  });
}

}  // namespace kiv
