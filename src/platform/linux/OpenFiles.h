#pragma once

#include <sys/types.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace kiv {

struct OpenFile {
  std::string path;  // leads root to it, even if it has no name here; of a loop device's, only the name it had
  dev_t device = 0;  // its file system's in the mount table
};

// The files that are open for writing anywhere on this computer, mapped for it, or behind a loop device; some more than
// once. Asks none of them: a dead server would not answer. Nothing when it takes longer to find them, or more
// text to be read, than is allowed: any user can make it as much as they like.
std::optional<std::vector<OpenFile>> filesOpenForWriting(std::chrono::steady_clock::time_point deadline,
                                                         uint64_t mostBytes);

}  // namespace kiv
