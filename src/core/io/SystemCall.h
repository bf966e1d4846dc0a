#pragma once

#include <cerrno>
#include <cstring>
#include <string_view>

#include "core/base/ZoLog.h"

namespace kiv {

// Logs the system call that has just failed and makes its error: the text, and the reason after it. The item is what
// the call was about.
inline std::unexpected<Error> callFailed(std::string_view call, std::string_view item, std::string_view text) {
  const int number = errno;
  auto error = posixError(number, text);
  LOG_ERROR("{}({}) error {}: {}", call, item, error.code(), ::strerrordesc_np(number));
  return fail(std::move(error));
}

}  // namespace kiv
