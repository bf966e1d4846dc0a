#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Frozen copies of whole volumes, which take no time to make and no space until the volume changes. Only btrfs has
// them, as read-only subvolumes somewhere in the volume. File systems mounted in the volume, and subvolumes in it, are
// empty directories in the snapshot.
//
// A volume is given by its mount point, a snapshot by its path. Any thread.
struct SnapshotApi {
  // Whether the volume can have snapshots, and this process may make and delete them.
  static bool isSupported(const std::string& volume);
  static Result<> create(const std::string& volume, const std::string& path);
  static Result<std::vector<std::string>> list(const std::string& directory);  // names
  static Result<> remove(const std::string& path);
};

}  // namespace kiv
