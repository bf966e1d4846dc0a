#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "model/BackupPlan.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Keeps what the latest complete backup record of each folder needs locked against deletion, by renewing locks that
// would end too soon. Made for the end of one run, which has the backup set for itself. Locks several objects at the
// same time; all else happens on the caller's thread.
class ObjectLockExtender final {
 public:
  struct Folder {
    std::string uuid;
    std::optional<std::string> latestCompleteBackupRecord;  // relative path
  };

  // The plan has objectLockDays. The count goes up while this works, for whoever shows it.
  ObjectLockExtender(BackupSetDB& index, const BackupPlan& plan, const StorageLocationFS& slfs,
                     std::atomic<uint64_t>& extendedCount, OpDelegate* opDelegate);

  // Ends at the first failure. The next run goes on from there.
  Result<> extendObjectLocks(const std::vector<Folder>& folders);

 private:
  // Stores the new end of a lock in the index.
  using Update = Result<> (*)(Connection& db, const std::string& relativePath, Date date);
  using Objects = std::map<std::string, Update>;  // by relative path

  static Result<> add(Objects& objects, Update update, Result<std::vector<std::string>> relativePaths);
  Result<> extendLocksForBackupRecord(const std::string& relativePath);
  Result<> extendLocksForTrees(std::vector<int64_t> treeDbIds);
  Result<> extendLocks(const Objects& objects);
  Result<> extendLock(const std::string& relativePath, Update update);

  BackupSetDB& index_;
  const BackupSetPaths paths_;
  const StorageLocationFS& slfs_;
  std::atomic<uint64_t>& extendedCount_;
  OpDelegate* const opDelegate_;
  const Date lockUntil_;        // locks that end before it are renewed
  const Date extendLockUntil_;  // to this date
  std::unordered_set<int64_t> visitedTreeDbIds_;
};

}  // namespace kiv
