#pragma once

#include <cstdint>
#include <optional>

#include "core/base/OpDelegate.h"

namespace kiv {

// A limit on the rate of a transfer. Type 2 limits to kbps thousands of bytes a second; any other type, or a rate
// of 0, is no limit.
struct HTTPThrottle {
  int32_t throttleType = 0;
  uint64_t throttleKBPS = 0;
  bool operator==(const HTTPThrottle&) const = default;
  uint64_t bytesPerSecond() const { return throttleType == 2 ? throttleKBPS * 1000 : 0; }  // 0: no limit
};

// Follows one transfer and keeps it to its limit: when it hears what was sent, it lets the sender wait. An error from
// it ends the transfer with that error. It may be absent wherever it is passed.
class DataTransferDelegate {
 public:
  virtual ~DataTransferDelegate() = default;
  // To be asked first; who doesn't is not limited. Under a limit, pieces take at most a tenth of a second.
  virtual std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() = 0;
  virtual Result<> dataTransferShouldContinue() = 0;
  virtual Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) = 0;
  virtual void dataTransferDidRestart() = 0;  // from its first byte: what was counted until now doesn't count
  virtual void dataTransferDidCompleteWithError(const Error* error) = 0;
};

}  // namespace kiv
