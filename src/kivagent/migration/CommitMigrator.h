#pragma once

#include "backupset/earlier/Kiv5CacheJobManager.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "kivagent/migration/Migration.h"
#include "model/StorageLocation.h"

namespace kiv {

// Migrates a backup set of version 5 that a plan has taken over: its key set is there already, in a file of today's
// form. Each commit becomes a record that names the commit's tree. Each bucket becomes a folder of the same UUID, and a
// bucket that has its backupfolder.json is done.
class CommitMigrator final {
 public:
  CommitMigrator(MigrationJob job, StorageLocation storageLocation, Kiv5CacheJobManager& indexes)
      : migration_(std::move(job)), storageLocation_(std::move(storageLocation)), indexes_(indexes) {}

  Result<> migrate();

 private:
  Result<> reportUnreadableBuckets(const std::vector<Kiv5Bucket>& buckets);
  Result<> migrateCommits(const Kiv5Bucket& bucket, const KeySet& keySet);
  Result<> checkThatItIsLost(const Error& error) const;
  BackupRecord backupRecord(const Kiv5Commit& commit, const Kiv5Bucket& bucket) const;
  std::string storageClass(const Kiv5Bucket& bucket) const;

  Migration migration_;
  const StorageLocation storageLocation_;
  Kiv5CacheJobManager& indexes_;
  BufferSet buffers_{"commit migrator"};
};

}  // namespace kiv
