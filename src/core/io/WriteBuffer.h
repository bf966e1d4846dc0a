#pragma once

#include <string_view>
#include <utility>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Collects a reply: in memory of its own that grows, or in the caller's fixed memory, so that a ranged download lands
// where it is wanted. A reply that is too long is refused with -49; the buffer then holds its beginning.
class WriteBuffer {
 public:
  static constexpr std::string_view errorDomain = "WriteBufferErrorDomain";
  static constexpr int64_t kTooSmall = -49;
  // Enough for every reply except the content of an object: a page of a listing has a few megabytes.
  static constexpr uint64_t kLongestAnswer = 64 << 20;

  explicit WriteBuffer(uint64_t mostBytes = kLongestAnswer) : mostBytes_(mostBytes) {}
  explicit WriteBuffer(ByteSpan fixed) : mostBytes_(fixed.size()), fixed_(fixed), isFixed_(true) {}

  void reset();
  Result<> appendBytes(ByteView bytes);
  ByteView bytes() const { return isFixed_ ? ByteView(fixed_.first(length_)) : ByteView(grown_); }
  size_t length() const { return bytes().size(); }
  Bytes toData() const { return Bytes(bytes().begin(), bytes().end()); }
  Bytes takeGrown() { return std::exchange(grown_, {}); }  // empty for fixed memory, which the caller has

 private:
  uint64_t mostBytes_;
  Bytes grown_;
  ByteSpan fixed_;
  size_t length_ = 0;
  bool isFixed_ = false;
};

}  // namespace kiv
