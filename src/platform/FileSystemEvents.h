#pragma once

#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Real paths of directories.
struct FileSystemChanges {
  std::vector<std::string> directories;  // their entries, or what these hold, changed
  std::vector<std::string> subtrees;     // anything at or below them may have changed
  // Came there from elsewhere, or got their names; they are subtrees, too. Of a disk that is gone: its mount point.
  std::vector<std::string> moved = {};
};

// Tells where files changed, anywhere on this computer. One thread may wait while another reads.
class FileSystemEvents {
 public:
  virtual ~FileSystemEvents() = default;
  // All changes since the last call (at the first: since the object was made), up to the moment of this one.
  virtual FileSystemChanges read() = 0;
  // Where files are open for writing, or mapped for it. They may have changed without an event, which comes only when
  // they are closed. To be called before read(), which then has those that were just closed.
  virtual FileSystemChanges openFiles() = 0;
  // Returns when there is something to read. False when stopped.
  virtual bool waitForEvents(std::stop_token stop) = 0;
};

// The system's own events. Only root may have them.
//
// Disks are watched as wholes, under their first mount point. What is mounted from elsewhere, a second time or only in
// part is among the subtrees of every answer, as is a file system that can't be watched. A changed file with several
// links makes a subtree of its whole file system, since nobody knows where the others are.
Result<std::unique_ptr<FileSystemEvents>> systemFileSystemEvents();

}  // namespace kiv
