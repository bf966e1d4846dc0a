#pragma once

#include <string>
#include <string_view>

#include "core/base/Result.h"

namespace kiv {

// The first two numbers of a version text: "7.52.1" gives 7 and 52.
struct AppVersion {
  uint64_t majorVersion = 0;
  uint64_t minorVersion = 0;

  static Result<AppVersion> fromString(std::string_view text);
  std::string description() const;
  auto operator<=>(const AppVersion&) const = default;
};

}  // namespace kiv
