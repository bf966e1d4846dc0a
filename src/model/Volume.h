#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/base/Json.h"

namespace kiv {

// One mounted volume, as the mount table shows it. An immutable value once shared.
struct Volume {
  std::string diskIdentifier;  // stable across mounts; "ROOT" for "/"
  std::optional<std::string> volumeUUID;
  std::string volumeName;
  std::string mountPoint;
  std::string fileSystem;  // what is mounted, without "/dev/"
  std::string fsTypeName;
  int32_t device = 0;
  std::optional<std::string> devicePath;
  std::optional<std::string> mediaPath;
  uint32_t fsType = 0;
  uint32_t owner = 0;  // not 0: the user who mounted it, and mostly nobody else can read it
  bool isMountedDMG = false;
  bool isLocallyAttachedDisk = false;
  bool dontBrowse = false;
  bool readOnly = false;

  bool isSMB() const { return fsTypeName == "smbfs"; }
  bool isAFP() const { return fsTypeName == "afpfs"; }
  std::string description() const;

  Json toJSON() const;  // without devicePath and mediaPath
  static Volume fromJSON(const Json& json);
  bool operator==(const Volume&) const = default;
};

}  // namespace kiv
