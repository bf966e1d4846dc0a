#include "core/io/WriteBuffer.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/WithinMemory.h"

namespace kiv {

void WriteBuffer::reset() {
  grown_.clear();
  length_ = 0;
}

Result<> WriteBuffer::appendBytes(ByteView bytes) {
  const ByteView fitting = bytes.first(std::min<uint64_t>(bytes.size(), mostBytes_ - length()));
  if (isFixed_) {
    std::ranges::copy(fitting, fixed_.begin() + static_cast<ptrdiff_t>(length_));
    length_ += fitting.size();
  } else {
    TRY(withinMemory([&] { grown_.insert(grown_.end(), fitting.begin(), fitting.end()); }));
  }
  if (fitting.size() == bytes.size()) return {};
  return fail(errorDomain, kTooSmall,
              fmt::format("the reply has more than the {} bytes that were expected", mostBytes_));
}

}  // namespace kiv
