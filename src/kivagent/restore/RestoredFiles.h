#pragma once

#include <array>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "backupset/format/Node.h"
#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {

// Files that a restore has written and can use again, for a hard link or a clone. Any thread.
class RestoredFiles final {
 public:
  using Key = std::array<uint8_t, 16>;
  // Clones are made only where whoever may write the one file may write the other: he could do so while it is cloned.
  static Key keyForClone(const Node& node, Owner owner);
  // Names with one key were hard links of one another. An inode number alone would not tell: snapshots have the same
  // ones, numbers are used again, and the nodes of a record may come from backups of different days. Where it is in
  // doubt, files are better separate: writing one of them must never change another.
  static Key keyForInode(const Node& node);

  struct File {
    std::string path;
    FileStatus status;
    Descriptor open() const;  // none when the path leads to anything else by now
  };

  std::optional<File> find(const Key& key) const;
  // The first one stays. Answers it when that is another.
  std::optional<File> add(const Key& key, File file);
  void remove(const Key& key);

 private:
  mutable std::mutex mutex_;  // guards files_
  std::map<Key, File> files_;
};

}  // namespace kiv
