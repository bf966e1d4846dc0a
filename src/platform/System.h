#pragma once

#include <cstdint>
#include <string>

#include "core/base/Result.h"

namespace kiv {

struct System {
  // Name and version, as "Debian GNU/Linux 12". For people and log lines: nothing may be decided by it, since versions
  // of distributions don't compare.
  static Result<std::string> productVersion(const std::string& releaseFile = "/etc/os-release");

  // What this process may use, in bytes: the machine's memory, or less in a container. `root` is for tests.
  static uint64_t physicalMemory(const std::string& root = "");
};

}  // namespace kiv
