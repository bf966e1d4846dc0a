#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Date.h"
#include "model/BlobKey.h"

// Directories of a version-5 backup. Never changed once shared.
namespace kiv {

// What files and directories have in common.
struct Kiv5Attributes {
  int32_t treeVersion = 0;  // of the tree that this was read from
  std::optional<BlobKey> xattrsBlobKey;
  uint64_t xattrsSize = 0;
  std::optional<BlobKey> aclBlobKey;
  int32_t uid = 0;
  int32_t gid = 0;
  int32_t mode = 0;
  Timespec mtime;
  int64_t flags = 0;
  int32_t finderFlags = 0;
  int32_t extendedFinderFlags = 0;
  int32_t st_dev = 0;
  int32_t st_ino = 0;
  uint32_t st_nlink = 0;
  int32_t st_rdev = 0;
  Timespec ctime;
  Timespec createTime;  // 0: not recorded
  int64_t st_blocks = 0;
  uint32_t st_blksize = 0;

  bool operator==(const Kiv5Attributes&) const = default;
};

// An entry of a tree. A directory's own attributes are in its tree, not here.
struct Kiv5Node : Kiv5Attributes {
  bool isTree = false;
  bool treeContainsMissingItems = false;
  std::vector<BlobKey> dataBlobKeys;  // the content is these objects, joined; of a directory, the first is its tree
  uint64_t uncompressedDataSize = 0;
  std::optional<std::string> finderFileType;
  std::optional<std::string> finderFileCreator;
  bool isFileExtensionHidden = false;

  // Whether both describe the same file. treeContainsMissingItems and isFileExtensionHidden don't count.
  bool operator==(const Kiv5Node& other) const;

  static Kiv5Node fromJSON(const Json& json);
  Json toJSON() const;
};

// A directory. For a single file that was backed up, it has one child with the name ".".
struct Kiv5Tree : Kiv5Attributes {
  std::map<std::string, Kiv5Node> nodes;         // by name
  std::map<std::string, Kiv5Node> missingNodes;  // their data could not be stored

  bool containsMissingItems() const;

  static Kiv5Tree fromJSON(const Json& json);
  Json toJSON() const;
};

void kiv5CreateTimeFields(auto& record, auto&& visit) {
  visit("createTime_sec", record.createTime.seconds);
  visit("createTime_nsec", record.createTime.nanoseconds);
}

// The numbers and texts of a node or a tree, with their JSON keys, in the order in which they were stored. The
// creation time of a tree is not among them: it came later.
void kiv5Fields(auto& record, auto&& visit) {
  constexpr bool isNode = requires {
    record.isTree;
  };
  visit("uid", record.uid);
  visit("gid", record.gid);
  visit("mode", record.mode);
  visit("mtime_sec", record.mtime.seconds);
  visit("mtime_nsec", record.mtime.nanoseconds);
  visit("flags", record.flags);
  visit("finderFlags", record.finderFlags);
  visit("extendedFinderFlags", record.extendedFinderFlags);
  if constexpr (isNode) {
    visit("finderFileType", record.finderFileType);
    visit("finderFileCreator", record.finderFileCreator);
    visit("isFileExtensionHidden", record.isFileExtensionHidden);
  }
  visit("st_dev", record.st_dev);
  visit("st_ino", record.st_ino);
  visit("st_nlink", record.st_nlink);
  visit("st_rdev", record.st_rdev);
  visit("ctime_sec", record.ctime.seconds);
  visit("ctime_nsec", record.ctime.nanoseconds);
  if constexpr (isNode) kiv5CreateTimeFields(record, visit);
  visit("st_blocks", record.st_blocks);
  visit("st_blksize", record.st_blksize);
}

}  // namespace kiv
