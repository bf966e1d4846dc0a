#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"

namespace kiv {

enum class BackupSetVersion { none, version5, version60, today };

// Which version has written the set whose directory lists these items. For a set that was taken over, the newest.
template <class ItemsByName>
BackupSetVersion versionOfBackupSet(const ItemsByName& items) {
  const auto hasAny = [&](std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* name) { return items.contains(name); });
  };
  if (hasAny({"backupfolders.json"})) return BackupSetVersion::today;
  if (hasAny({"snapshots", "blobs", "blobpacks", "treepacks"})) return BackupSetVersion::version60;
  return hasAny({"buckets"}) ? BackupSetVersion::version5 : BackupSetVersion::none;
}

// Where everything of one backup set lies, below its storage location.
//
//   /{plan}/backupconfig.json, backupfolders.json, backupplan.json, encryptedkeyset.dat
//   /{plan}/keyset_history/encryptedkeyset_{seconds}.dat
//   /{plan}/backupfolders/{folder}/backupfolder.json
//   /{plan}/backupfolders/{folder}/backuprecords/{5 digits}/{7 digits}.backuprecord
//   /{plan}/treepacks, blobpacks, largeblobpacks/{2 characters}/{34 characters}.pack
//   /{plan}/{objects of a storage class}/{2 characters}/{the others}
//   /{plan}/activitylogs
//   /{plan}/temp
class BackupSetPaths {
 public:
  explicit BackupSetPaths(std::string_view planUUID) : directory_("/" + std::string(planUUID)) {}

  // Whether the text is a UUID, in upper or lower case, with or without "-glacier" behind it. Ask before removing a
  // directory of that name.
  static bool isBackupSetUUID(std::string_view text);

  const std::string& directory() const { return directory_; }
  std::string backupConfig() const { return directory_ + "/backupconfig.json"; }
  std::string backupFoldersJSON() const { return directory_ + "/backupfolders.json"; }
  std::string backupPlan() const { return directory_ + "/backupplan.json"; }
  std::string keySet() const { return directory_ + "/encryptedkeyset.dat"; }
  std::string keySetCopies() const { return directory_ + "/keyset_history"; }
  std::string keySetCopy(Date written) const;
  std::string temp() const { return directory_ + "/temp"; }
  std::string activityLogs() const { return directory_ + "/activitylogs"; }

  std::string backupFolders() const { return directory_ + "/backupfolders"; }
  std::string backupFolder(std::string_view folderUUID) const;
  std::string backupFolderInfo(std::string_view folderUUID) const;
  std::string backupRecords(std::string_view folderUUID) const;
  std::string backupRecord(std::string_view folderUUID, Date created) const;

  std::string treePacks() const { return directory_ + "/treepacks"; }
  std::string blobPacks() const { return directory_ + "/blobpacks"; }
  std::string largeBlobPacks() const { return directory_ + "/largeblobpacks"; }
  // The directory of standalone objects; nothing for an unknown storage class.
  std::optional<std::string> objects(std::string_view storageClass) const;
  // Whether the path is in one of these directories of packs and objects. Earlier versions have objects elsewhere, too.
  bool isInObjectDirectory(std::string_view relativePath) const;

  // Where versions 5 and 6.0 put packs and objects with the storage class GLACIER. A set whose UUID ends in "-glacier"
  // has a second such directory, named by the UUID without this ending, which may belong to another set, too.
  std::vector<std::string> glacierDirectories() const;

  // Packs and standalone objects lie in subdirectories named after their first two characters.
  static std::string pack(std::string_view directory, std::string_view uuid);
  static std::string object(std::string_view directory, std::string_view blobIdentifier);

  struct ObjectDirectory {
    std::string_view storageClass, name, key;  // `key` names a list of directories in backupfolders.json
  };
  static constexpr std::array<ObjectDirectory, 6> kObjectDirectories = {{
      {"STANDARD", "standardobjects", "standardObjectDirs"},
      {"STANDARD_IA", "standardiaobjects", "standardIAObjectDirs"},
      {"ONEZONE_IA", "onezoneiaobjects", "onezoneIAObjectDirs"},
      {"GLACIER", "s3glacierobjects", "s3GlacierObjectDirs"},
      {"GLACIER_IR", "s3glacierirobjects", "s3GlacierIRObjectDirs"},
      {"DEEP_ARCHIVE", "s3deeparchiveobjects", "s3DeepArchiveObjectDirs"},
  }};
  // Another key in backupfolders.json, only in sets of version 5: the folders whose old backups have no records yet.
  // Nobody knows which objects those backups need.
  static constexpr const char* kUnfinishedFolders = "unfinishedFolders";
  // The content of a new set's backupfolders.json.
  Json newBackupFolders() const;

 private:
  std::string directory_;
};

}  // namespace kiv
