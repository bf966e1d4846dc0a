#pragma once

#include <sched.h>
#include <sys/mount.h>

#include <optional>
#include <string>
#include <vector>

#include "platform/Task.h"

namespace kiv {

// Gives a test program mounts of its own, which nobody else sees and which end with the program. To be called before
// there are threads. False without the right to mount.
inline bool keepMountsToOurselves() {
  static const bool isAlone =
      ::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
  return isAlone;
}

// Runs a program with its arguments, as this user if one is given. False if it fails or is not installed.
inline bool succeeds(std::vector<std::string> program, std::optional<uid_t> uid = {}) {
  Task task("/usr/bin/env", std::move(program));
  if (uid) task.runAsUser(*uid);
  return task.execute() && task.exitCode() == 0;
}

}  // namespace kiv
