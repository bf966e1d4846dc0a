#pragma once

#include <mutex>
#include <string>

#include "core/base/Result.h"

namespace kiv {

// Who this computer is to the maker's services. It says nothing about the machine: the agent makes it up at the first
// need and keeps it in its directory. Any thread.
class ComputerIdentity final {
 public:
  explicit ComputerIdentity(std::string directory) : directory_(std::move(directory)) {}

  Result<std::string> serial();

 private:
  const std::string directory_;
  std::mutex mutex_;  // guards the making of what isn't there yet
};

}  // namespace kiv
