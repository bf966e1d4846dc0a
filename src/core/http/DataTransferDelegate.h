#pragma once

#include <cstdint>
#include <optional>

#include "core/base/Result.h"

namespace kiv {

// A limit on the rate of a transfer. Type 2 limits to kbps thousands of bytes a second; any other type, or a rate
// of 0, is no limit.
struct HTTPThrottle {
  int32_t throttleType = 0;
  uint64_t throttleKBPS = 0;
  bool operator==(const HTTPThrottle&) const = default;
  uint64_t bytesPerSecond() const { return throttleType == 2 ? throttleKBPS * 1000 : 0; }  // 0: no limit
};

// Says whether a long operation may go on. Asked between its steps, from the thread that does the work.
class OpDelegate {
 public:
  virtual ~OpDelegate() = default;
  virtual Result<> opShouldContinue() = 0;
};

// Follows one transfer and gives its limit. An error from it ends the transfer with that error.
class DataTransferDelegate {
 public:
  virtual ~DataTransferDelegate() = default;
  virtual std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() = 0;
  virtual Result<> dataTransferShouldContinue() = 0;
  virtual Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) = 0;
  virtual void dataTransferDidRestart() = 0;  // from its first byte: what was counted until now doesn't count
  virtual void dataTransferDidCompleteWithError(const Error* error) = 0;
};

// Both delegates may be absent wherever they are passed.
inline Result<> shouldContinue(OpDelegate* delegate) {
  return delegate ? delegate->opShouldContinue() : Result<>();
}

}  // namespace kiv
