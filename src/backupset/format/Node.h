#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "backupset/format/BlobLoc.h"
#include "core/base/Date.h"

namespace kiv {

struct Hole {
  uint64_t offset = 0;
  uint64_t length = 0;
  bool operator==(const Hole&) const = default;
};

// One file, link or directory as it was backed up: where its contents lie, and what is needed to restore it.
// Never changed once shared. Its stored form is drawn in Node.cpp.
struct Node {
  static constexpr uint32_t kMacOS = 1;  // computerOSType, also on Linux; all other values are Windows
  // Marks in winAttrs, which only nodes from Windows use otherwise: for a directory where another volume is mounted,
  // and for items that lie in that directory itself and show while the volume is away. Windows has these numbers for
  // reparse points and temporary files.
  static constexpr uint32_t kMountPoint = 0x400, kBehindMountPoint = 0x100;

  Shared<BlobLoc> treeBlobLoc;  // of a directory, and only there
  uint32_t computerOSType = kMacOS;
  std::vector<BlobLoc> dataBlobLocs;  // the content is their blobs, joined
  Shared<BlobLoc> aclBlobLoc;
  std::vector<BlobLoc> xattrsBlobLocs;
  uint64_t itemSize = 0;             // of a directory: the sum over its tree
  uint64_t containedFilesCount = 0;  // 1 for a file
  Timespec modificationTime;
  Timespec changeTime;
  Timespec creationTime;
  Shared<std::string> userName;
  Shared<std::string> groupName;
  bool deleted = false;  // no longer on the source, and kept in the listing
  int32_t mac_st_dev = 0;
  uint64_t mac_st_ino = 0;
  uint16_t mac_st_mode = 0;
  uint16_t mac_st_nlink = 0;
  uint32_t mac_st_uid = 0;
  uint32_t mac_st_gid = 0;
  int32_t mac_st_rdev = 0;
  uint32_t mac_st_flags = 0;
  uint32_t winAttrs = 0;
  uint32_t reparseTag = 0;
  bool reparsePointIsDirectory = false;
  Timespec addedTime;  // 0: not recorded
  uint32_t documentID = 0;
  bool hasDocumentID = false;
  bool isSparse = false;
  uint64_t sparseLogicalSize = 0;
  Shared<std::vector<Hole>> holes;

  bool isTree() const { return static_cast<bool>(treeBlobLoc); }
  bool isMountPoint() const { return computerOSType == kMacOS && winAttrs & kMountPoint; }
  bool isBehindMountPoint() const { return computerOSType == kMacOS && winAttrs & kBehindMountPoint; }

  bool operator==(const Node&) const = default;
  // Compares all fields, but takes an absent hole list for an empty one: it reads back from storage as an empty one.
  bool describesSameItemAs(const Node& other) const;
  Node copyWithDeleted(bool deleted) const;

  static Result<Node> read(TreeInput& from);
  void write(Bytes& to) const;
  static Result<Node> fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
