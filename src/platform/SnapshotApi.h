#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Frozen copies of whole volumes, which take no time to make and no space until the volume changes. Btrfs has them: a
// read-only subvolume in the volume's top directory, under the snapshot's name. What is mounted in the volume, or is a
// subvolume of its own, is an empty directory in the snapshot.
//
// A volume is given by its mount point. Any thread.
struct SnapshotApi {
  // Whether the volume can have them and this process may make them.
  static bool isSupported(const std::string& volume);
  static Result<> create(const std::string& volume, const std::string& name);
  static Result<std::vector<std::string>> list(const std::string& volume);
  static Result<> remove(const std::string& volume, const std::string& name);
};

}  // namespace kiv
