#pragma once

#include <cstddef>
#include <cstdint>

#include "kivagent/source/Source.h"

namespace kiv {

class BackupItemWorker;
class BackupRunnerFolder;
class TreeBackupItem;

// An entry that is no directory, as its directory's listing showed it. There may be millions at a time: its path is put
// together only when it is read, and its previous node waits in the directory.
struct NodeBackupItem {
  NodeBackupItem(BackupRunnerFolder& folder, TreeBackupItem* directory, size_t index, const FileStatus& status,
                 bool wasDataless)
      : folder(&folder),
        directory(directory),
        index(index),
        mode(status.mode),
        wasDataless(wasDataless),
        size(status.size),
        modificationTime(status.modificationTime),
        changeTime(status.changeTime),
        creationTime(status.creationTime),
        ino(status.ino) {}

  // Takes over the previous node when nothing changed, else reads the file and stores its contents.
  void process(BackupItemWorker& worker) const;

  Source& source() const;  // the source that has the item under this name
  const std::string& name() const;

  BackupRunnerFolder* folder;
  TreeBackupItem* directory;  // null when the whole folder is a file
  size_t index;               // in the directory
  uint32_t mode;
  bool wasDataless;  // and no directory above it was
  uint64_t size;
  Timespec modificationTime;
  Timespec changeTime;
  Timespec creationTime;
  uint64_t ino;
};

}  // namespace kiv
