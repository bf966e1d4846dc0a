#pragma once

#include <cstdint>
#include <string>

#include "core/base/Result.h"

namespace kiv {

struct System {
  // Name and version, as "Debian GNU/Linux 12". For people and log lines: nothing may be decided by it, since versions
  // of distributions don't compare.
  static Result<std::string> productVersion(const std::string& releaseFile = "/etc/os-release");
};

}  // namespace kiv
