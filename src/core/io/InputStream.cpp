#include "core/io/InputStream.h"

namespace kiv {

Result<Bytes> InputStream::slurp(size_t expected) {
  Bytes content(expected + 1);  // one more, so that the read that finds the end needs no larger memory
  size_t length = 0;
  while (const size_t count = TRY(read(ByteSpan(content).subspan(length)))) {
    length += count;
    if (length == content.size()) content.resize(2 * length);
  }
  content.resize(length);
  return content;
}

Result<size_t> InputStream::slurpIntoBuffer(ByteSpan buffer) {
  size_t length = 0;
  for (;;) {
    if (length == buffer.size()) return fail("InputStreamsErrorDomain", -49, "output buffer is too small");
    const size_t count = TRY(read(buffer.subspan(length)));
    if (count == 0) return length;
    length += count;
  }
}

}  // namespace kiv
