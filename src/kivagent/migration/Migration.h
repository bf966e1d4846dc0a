#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>

#include "backupset/format/BackupFolderInfo.h"
#include "backupset/format/BackupRecord.h"
#include "backupset/format/BackupSetPaths.h"
#include "core/crypto/Decryptor.h"
#include "core/crypto/Encryptor.h"
#include "kivagent/activity/ActivityLogger.h"
#include "model/BackupPlan.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// What a migration works with. All of it must outlive the migration.
struct MigrationJob {
  const StorageLocationFS& slfs;
  const BackupPlan& plan;
  const Encryptor* encryptor;  // null, like the next, for a set that is not encrypted
  const Decryptor* decryptor;
  ActivityLogger& log;
  std::function<void(const Error&)> errorOccurred;  // for errors that don't end the migration
  OpDelegate* opDelegate;
  int64_t iterationsBetweenSleeps = 0;               // 0: it never sleeps
  std::function<void(uint64_t items)> didProcess{};  // called with the number of items so far
};

// Gives a backup set of an earlier version what it lacks to be one of today. The old data stay where they are, and the
// new records point to them:
//
//   /{plan}/backupfolders/{folder}/backupfolder.json
//   /{plan}/backupfolders/{folder}/backuprecords/...    one for each old backup
//   /{plan}/backupfolders.json                          written last: a set without it is migrated again
//
// A migration may end at any moment: the next one writes what is still missing. It may also leave out folders, which
// backupfolders.json then names. Each object serves one migration, on one thread.
class Migration final {
 public:
  explicit Migration(MigrationJob job) : job_(std::move(job)), paths_(job_.plan.planUUID) {}

  const MigrationJob& job() const { return job_; }
  const BackupSetPaths& paths() const { return paths_; }
  uint64_t recordCount() const { return recordCount_; }

  Result<> storeFolderInfo(const BackupFolderInfo& info);
  // Stores the record unless it is there already.
  Result<> storeRecord(const BackupRecord& record);
  // Reports how many items are done, and sleeps for a moment now and then, so that others get the processor.
  void didProcess(uint64_t items) const;
  // The folders that the last migration left out; nothing when no migration has got to its end.
  Result<std::optional<std::set<std::string>>> unfinishedFolders() const;
  // Writes backupfolders.json. The storage class is that of the set's old standalone objects.
  Result<> finish(const std::string& storageClass, const std::string& importedFrom,
                  const std::set<std::string>& unfinishedFolders = {});

 private:
  Json backupFolders(const std::string& storageClass) const;
  Result<> store(Bytes content, const std::string& relativePath, bool keepsCopy);
  Result<> waitForListing(const std::string& name);
  void writeRecordCount();

  const MigrationJob job_;
  const BackupSetPaths paths_;
  std::map<std::string, std::set<std::string>> storedRecords_;  // by folder, as listed before the first was stored
  uint64_t recordCount_ = 0;
};

}  // namespace kiv
