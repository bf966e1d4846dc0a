#pragma once

#include <sys/types.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace kiv {

struct OpenFile {
  std::string path;  // root can open it, even if the file has no name here; for a loop device, the name its file had
  dev_t device = 0;  // of the file's file system, as in the mount table
};

// The files that are open for writing anywhere on this computer, mapped for it, or behind a loop device; some more than
// once. Doesn't touch the files: a dead server would not answer. Absent when the search takes longer, or reads more
// text, than is allowed: any user can make it as much as they like.
std::optional<std::vector<OpenFile>> filesOpenForWriting(std::chrono::steady_clock::time_point deadline,
                                                         uint64_t mostBytes);

}  // namespace kiv
