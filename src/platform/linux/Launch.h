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
  std::optional<uid_t> uid;                   // whose rights and environment the program gets; absent: this program's
  std::vector<std::string> addedEnvironment;  // "NAME=value"

  // Returns when the program runs; the caller must wait for its end. The program gets copies of the descriptors as its
  // standard streams.
  Result<pid_t> start(int in, int out, int err) const;
};

// Waits for the end of a process. Gives its status, or -1.
int waitForExit(pid_t pid);

}  // namespace kiv
