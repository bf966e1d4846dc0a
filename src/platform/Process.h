#pragma once

#include <string>

namespace kiv {

struct Process {
  static bool isProcessRunningWithExecutablePath(const std::string& path);
  static void killProcessesWithExecutablePath(const std::string& path);
  // Programs have no bundle identifiers here.
  static bool isProcessRunningWithBundleIdentifier(const std::string&) { return false; }
};

}  // namespace kiv
