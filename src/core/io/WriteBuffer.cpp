#include "core/io/WriteBuffer.h"

#include <algorithm>

namespace kiv {

void WriteBuffer::reset() {
  grown_.clear();
  length_ = 0;
}

Result<> WriteBuffer::appendBytes(ByteView bytes) {
  if (!isFixed_) {
    grown_.insert(grown_.end(), bytes.begin(), bytes.end());
    return {};
  }
  if (bytes.size() > fixed_.size() - length_) return fail("WriteBufferErrorDomain", -49, "output buffer is too small");
  std::ranges::copy(bytes, fixed_.begin() + static_cast<ptrdiff_t>(length_));
  length_ += bytes.size();
  return {};
}

}  // namespace kiv
