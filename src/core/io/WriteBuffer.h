#pragma once

#include <utility>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Collects a reply: in memory of its own that grows, or in the caller's fixed memory, so that a ranged download lands
// where it is wanted. More than the fixed memory holds is refused with -49 and nothing is written past its end.
class WriteBuffer {
 public:
  WriteBuffer() = default;
  explicit WriteBuffer(ByteSpan fixed) : fixed_(fixed), isFixed_(true) {}

  void reset();
  Result<> appendBytes(ByteView bytes);
  ByteView bytes() const { return isFixed_ ? ByteView(fixed_.first(length_)) : ByteView(grown_); }
  size_t length() const { return bytes().size(); }
  Bytes toData() const { return Bytes(bytes().begin(), bytes().end()); }
  Bytes takeGrown() { return std::exchange(grown_, {}); }  // nothing from fixed memory, whose owner has it

 private:
  Bytes grown_;
  ByteSpan fixed_;
  size_t length_ = 0;
  bool isFixed_ = false;
};

}  // namespace kiv
