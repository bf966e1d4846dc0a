#pragma once

#include <string>

#include "core/base/Result.h"

namespace kiv {

struct System {
  // For people and log lines. Nothing may be decided by it: versions of distributions don't compare.
  static Result<std::string> productVersion(const std::string& releaseFile = "/etc/os-release");
};

}  // namespace kiv
