#pragma once

#include <cstdint>
#include <optional>

#include "core/base/OpDelegate.h"

namespace kiv {

// A limit on the rate of a transfer. Type 2 allows throttleKBPS thousand bytes a second; any other type, or a rate of
// 0, is no limit.
struct HTTPThrottle {
  int32_t throttleType = 0;
  uint64_t throttleKBPS = 0;
  bool operator==(const HTTPThrottle&) const = default;
  uint64_t bytesPerSecond() const { return throttleType == 2 ? throttleKBPS * 1000 : 0; }  // 0: no limit
};

// Follows one transfer and keeps it to its limit: the sender waits in dataTransferDidUploadBytes() for as long as that
// takes. An error that the delegate returns ends the transfer. The delegate may be null wherever one is passed.
class DataTransferDelegate {
 public:
  virtual ~DataTransferDelegate() = default;
  // The limit, which the sender asks for before the transfer. Under a limit it sends pieces of a tenth of a second, and
  // reports each.
  virtual std::optional<HTTPThrottle> dataTransferDelegateHTTPThrottle() = 0;
  virtual Result<> dataTransferShouldContinue() = 0;
  virtual Result<> dataTransferDidUploadBytes(uint64_t countSinceLastCall) = 0;
  virtual void dataTransferDidRestart() = 0;  // the transfer begins again at its first byte: earlier counts are void
  virtual void dataTransferDidCompleteWithError(const Error* error) = 0;
};

}  // namespace kiv
