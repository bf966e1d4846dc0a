#pragma once

#include <string_view>
#include <utility>

#include "core/base/Bytes.h"
#include "core/base/Result.h"

namespace kiv {

// Collects a reply: in memory of its own that grows, or in the caller's fixed memory, so that a ranged download lands
// where it is wanted. What is too much for either is refused with -49: then the buffer holds the beginning.
class WriteBuffer {
 public:
  static constexpr std::string_view errorDomain = "WriteBufferErrorDomain";
  static constexpr int64_t kTooSmall = -49;
  // Enough for what services answer in words: a page of a listing has some megabytes.
  static constexpr uint64_t kLongestAnswer = 64 << 20;

  explicit WriteBuffer(uint64_t mostBytes = kLongestAnswer) : mostBytes_(mostBytes) {}
  explicit WriteBuffer(ByteSpan fixed) : mostBytes_(fixed.size()), fixed_(fixed), isFixed_(true) {}

  void reset();
  Result<> appendBytes(ByteView bytes);
  ByteView bytes() const { return isFixed_ ? ByteView(fixed_.first(length_)) : ByteView(grown_); }
  size_t length() const { return bytes().size(); }
  Bytes toData() const { return Bytes(bytes().begin(), bytes().end()); }
  Bytes takeGrown() { return std::exchange(grown_, {}); }  // nothing from fixed memory, whose owner has it

 private:
  uint64_t mostBytes_;
  Bytes grown_;
  ByteSpan fixed_;
  size_t length_ = 0;
  bool isFixed_ = false;
};

}  // namespace kiv
