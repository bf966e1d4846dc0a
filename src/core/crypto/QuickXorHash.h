#pragma once

#include <array>
#include <string>

#include "core/base/Bytes.h"

namespace kiv {

// The hash that OneDrive and SharePoint report for a file. Each byte is XORed into 160 bits, 11 bits further than the
// byte before, and the length at the end. It reveals damage, but doesn't protect against forgery.
class QuickXorHash final {
 public:
  static std::string hashData(ByteView data);  // base64

  void update(ByteView bytes);  // the data's next bytes
  Bytes finish() const;         // 20 bytes

 private:
  std::array<uint8_t, 160> columns_{};  // bytes that lie 160 apart fall on the same bits, and are XORed here first
  uint64_t length_ = 0;
};

}  // namespace kiv
