#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace kiv {

// Paths of running programs' executables. An executable that was replaced since, as by an upgrade, keeps its path.
// Absent for processes that are gone or closed to this user.
struct ExePath {
  static std::optional<std::string> pathForPid(pid_t pid);
  static std::optional<std::string> pathOfExe();
  static std::optional<std::string> pathOfParentExe();
};

}  // namespace kiv
