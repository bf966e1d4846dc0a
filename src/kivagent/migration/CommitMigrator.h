#pragma once

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "kivagent/migration/Migration.h"
#include "model/StorageLocation.h"

namespace kiv {

// Migrates a backup set of version 5 that a plan has taken over: its key set is there already, in a file of today's
// form. Each commit becomes a record that names the commit's tree, and each bucket a folder of the same UUID. A bucket
// whose commits can't all be read now is an error of the job, and left to the next migration.
class CommitMigrator final {
 public:
  static constexpr std::string_view errorDomain = "CommitMigratorErrorDomain";

  CommitMigrator(MigrationJob job, StorageLocation storageLocation, Kiv5CacheJobManager& indexes)
      : migration_(std::move(job)), storageLocation_(std::move(storageLocation)), indexes_(indexes) {}

  Result<> migrate();

 private:
  struct Folder;

  Result<> migrateFolder(const Kiv5Bucket& bucket);
  Result<> cacheIndexes(const Kiv5Bucket& bucket, bool anew);
  Result<> migrateCommits(Folder& folder);
  Result<std::optional<Kiv5Commit>> readCommit(Folder& folder, const BlobKey& key);
  Result<> readAllCommits(Folder& folder);
  Result<std::optional<BlobKey>> newestOtherCommit(Folder& folder);
  BackupRecord backupRecord(const Kiv5Commit& commit, const Kiv5Bucket& bucket) const;
  std::string storageClass(const Kiv5Bucket& bucket) const;

  Migration migration_;
  const StorageLocation storageLocation_;
  Kiv5CacheJobManager& indexes_;
  BufferSet buffers_{"commit migrator"};
};

}  // namespace kiv
