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
  // Only files with the same owner, mode and ACL are cloned from each other: whoever may write to the original could
  // change what the clone gets.
  static Key keyForClone(const Node& node, Owner owner);
  // Names with the same key were hard links of one file. An inode number alone would not tell: snapshots have the same
  // numbers, numbers are used again, and the nodes of a record may come from backups of different days. In doubt, files
  // are restored separately: writing one of them must never change another.
  static Key keyForInode(const Node& node);

  struct File {
    std::string path;
    FileStatus status;
    Descriptor open() const;  // no descriptor when the path leads to another or a changed file
  };

  std::optional<File> find(const Key& key) const;
  // Keeps the file that was first added with the key. Returns that one if it is another.
  std::optional<File> add(const Key& key, File file);
  void remove(const Key& key);

 private:
  mutable std::mutex mutex_;  // guards files_
  std::map<Key, File> files_;
};

}  // namespace kiv
