#pragma once

#include <algorithm>

#include "storage/cloud/CloudClient.h"

namespace kiv {

// For services that take "Range": asks for as much of the range as fits into the buffer, and for no more. Without a
// range, reads the object's beginning. `download` sends the request: CloudRequest -> Result<CloudReply>.
template <class Download>
Result<uint64_t> readInto(ByteSpan buffer, std::optional<ByteRange> range, std::string_view errorDomain,
                          Download download) {
  if (!range) {
    const auto reply = download(CloudRequest{.into = buffer});
    if (!reply && reply.error().isErrorWithDomain(WriteBuffer::errorDomain, WriteBuffer::kTooSmall))
      return buffer.size();
    return TRY(reply).length;
  }
  const uint64_t length = std::min<uint64_t>(range->length, buffer.size());
  if (length == 0) return 0;
  const auto reply = TRY(download(
      CloudRequest{.headers = {{"Range", fmt::format("bytes={}-{}", range->location, range->location + length - 1)}},
                   .into = buffer.first(length)}));
  if (reply.length == length) return length;
  return fail(errorDomain, -1,
              fmt::format("requested bytes at {} length {} but got {} bytes", range->location, length, reply.length));
}

}  // namespace kiv
