#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Where files changed: real paths of directories.
struct FileSystemChanges {
  std::vector<std::string> directories;  // something directly in them changed
  std::vector<std::string> subtrees;     // anything at or below them may have changed
  // Directories that were moved or renamed to this path; they are among the subtrees, too. For one on a disk that has
  // gone, the disk's mount point, and "/" when events were lost.
  std::vector<std::string> moved = {};
  int64_t countOfEvents = 0;
};

// Tells where files changed, anywhere on this computer. One thread may wait while another reads.
class FileSystemEvents {
 public:
  virtual ~FileSystemEvents() = default;
  // All changes since the last call (at the first: since the object was made), up to the moment of this one.
  virtual FileSystemChanges read() = 0;
  // The directories of files that are open or mapped for writing. Such files may have changed without an event, which
  // comes only when they are closed. To be called before read(), which then reports files that were closed in between.
  virtual FileSystemChanges openFiles() = 0;
  // Returns when there is something to read. False when stopped.
  virtual bool waitForEvents(std::stop_token stop) = 0;
};

// The system's own events. Only root may have them.
//
// Each disk is watched as a whole, under its first mount point. What can't be watched is among the subtrees of every
// answer, such as network shares, second mounts of a disk, and mounts of only a part of one. When a file with several
// links changes, its whole file system becomes a subtree, since nobody knows where the other links are.
Result<std::unique_ptr<FileSystemEvents>> systemFileSystemEvents();

}  // namespace kiv
