#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/io/Descriptor.h"

namespace kiv {

struct Pipe {
  Descriptor readEnd, writeEnd;
  bool open();
};

// A program to be started without a shell.
struct Launch {
  std::string path;
  std::vector<std::string> args;
  std::optional<uid_t> uid;                   // whose rights it gets, and whose environment; absent: this program's
  std::vector<std::string> addedEnvironment;  // "NAME=value"

  // Returns when the program runs; the caller waits for its end. The descriptors become its standard ones, and stay the
  // caller's.
  Result<pid_t> start(int in, int out, int err) const;
};

// The status at its end, or -1.
int waitForExit(pid_t pid);

}  // namespace kiv
