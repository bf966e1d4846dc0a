#pragma once

#include <optional>
#include <string>

#include "core/base/Json.h"

namespace kiv {

// The content of a folder's backupfolder.json: what the folder is, for those who find only the storage location.
struct BackupFolderInfo {
  std::string uuid;
  std::string name;
  std::string storageClass;
  std::optional<std::string> localMountPoint;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> localPath;
  bool migratedFromKiv60 = false;
  bool migratedFromKiv5 = false;

  bool operator==(const BackupFolderInfo&) const = default;
  static BackupFolderInfo fromJSON(const Json& json);
  Json toJSON() const;
};

}  // namespace kiv
