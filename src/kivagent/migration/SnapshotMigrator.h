#pragma once

#include "backupset/earlier/Snapshot.h"
#include "kivagent/migration/Migration.h"

namespace kiv {

// Migrates a backup set of version 6.0. Its trees and blobs are like those of today, so that each volume of a snapshot
// becomes a whole record. A volume's folder is known by the disk identifier.
class SnapshotMigrator final {
 public:
  static constexpr std::string_view errorDomain = "SnapshotMigratorErrorDomain";

  explicit SnapshotMigrator(MigrationJob job) : migration_(std::move(job)) {}

  Result<> migrate();

 private:
  Result<std::string> blobStorageClass() const;
  Result<> readFolders();
  Result<> migrateSnapshot(const Snapshot& snapshot, const std::string& storageClass);

  Migration migration_;
  std::map<std::string, std::string> folderUUIDsByDiskIdentifier_;
};

}  // namespace kiv
