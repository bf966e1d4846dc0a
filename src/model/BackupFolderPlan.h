#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "model/DocumentFields.h"

namespace kiv {

// One source folder of a plan: where it is, what is left out, how it is stored.
struct BackupFolderPlan {
  bool skipDuringBackup = false;
  bool skipIfNotMounted = false;
  bool skipTMExcludes = false;
  bool allDrives = false;
  bool useDiskIdentifier = false;
  std::string backupFolderUUID;
  std::optional<std::string> name;
  std::vector<std::string> ignoredRelativePaths;
  std::vector<std::string> wildcardExcludes;
  std::vector<std::string> regexExcludes;
  Json excludedDrives = Json::array();  // objects, kept whole; only their "diskIdentifier" counts
  std::optional<std::string> blobStorageClass;
  std::optional<std::string> localPath;
  std::optional<std::string> localMountPoint;
  std::optional<std::string> volumeName;  // set during a run, not part of the document
  std::optional<std::string> vaultName;
  std::optional<Date> vaultCreatedDate;
  std::optional<Date> plistDeletedDate;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> relativePath;

  static BackupFolderPlan fromJSON(const Json& json, std::string* misread = nullptr);
  Json toJSON() const;
  bool isEqualToBackupFolderPlan(const BackupFolderPlan& other) const { return json::equal(toJSON(), other.toJSON()); }

  // Stands for all drives, with the default exclusions.
  static BackupFolderPlan allDrivesDefault();
  // Stands for the home directories of this computer.
  static BackupFolderPlan userDataDefault(std::string diskIdentifier);
  std::string description() const;  // for people
  // What plans made here leave out by default.
  static std::vector<std::string> defaultWildcardExcludes();
  // What plans made on macOS leave out by default, among other things "/home", "/etc" and "/usr".
  static std::vector<std::string> macOSWildcardExcludes(Form form = Form::agent);
  static std::vector<std::string> macOSUserDataExcludes();
};

}  // namespace kiv
