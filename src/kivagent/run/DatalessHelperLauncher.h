#pragma once

#include <sys/types.h>

#include <chrono>
#include <string>
#include <vector>

#include "platform/HelperProcess.h"

namespace kiv {

// Has files made cloud-only again by kivevicter, which runs as their owner: once for each owner. Any thread.
class DatalessHelperLauncher final {
 public:
  static std::string standardProgram() { return HelperProcess::standardPath("kivevicter"); }

  explicit DatalessHelperLauncher(std::string program = standardProgram(),
                                  std::chrono::milliseconds longestAnswer = std::chrono::minutes(5),
                                  std::chrono::milliseconds longestEnd = std::chrono::seconds(120))
      : program_(std::move(program)), longestAnswer_(longestAnswer), longestEnd_(longestEnd) {}

  using Paths = std::vector<std::string>;
  Paths evictPaths(const Paths& paths) const;  // answers those that were not evicted

 private:
  Paths evictGroup(const Paths& paths, uid_t owner) const;

  const std::string program_;
  const std::chrono::milliseconds longestAnswer_, longestEnd_;
};

}  // namespace kiv
