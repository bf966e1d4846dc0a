#pragma once

#include <array>
#include <string>

#include "core/base/Bytes.h"

namespace kiv {

// The hash that OneDrive and SharePoint tell of a file. Each byte is XORed into 160 bits, 11 bits further than the one
// before; at last the length is, too. It finds damage, and no more than that.
class QuickXorHash final {
 public:
  static std::string hashData(ByteView data);  // base64

  void update(ByteView bytes);  // the next ones
  Bytes finish() const;         // 20 bytes

 private:
  std::array<uint8_t, 160> columns_{};  // bytes that lie 160 apart meet in the same place
  uint64_t length_ = 0;
};

}  // namespace kiv
