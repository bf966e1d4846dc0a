#pragma once

#include <atomic>
#include <map>
#include <mutex>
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

  // The plan must have objectLockDays. `extendedCount` goes up while this works, for whoever shows the progress.
  ObjectLockExtender(BackupSetDB& index, const BackupPlan& plan, const StorageLocationFS& slfs,
                     std::atomic<uint64_t>& extendedCount, OpDelegate* opDelegate);

  // Objects whose locks could not be renewed, while others could. The next run tries again.
  struct Failures {
    uint64_t count = 0;
    bool anyIsMissing = false;  // from the storage location: the index is wrong, and data are lost
    std::optional<Error> first;
  };
  // Goes on after single failures, and fails only when nothing can be locked any more.
  Result<Failures> extendObjectLocks(const std::vector<Folder>& folders);

 private:
  // Stores the new end of a lock in the index.
  using Update = Result<> (*)(Connection& db, const std::string& relativePath, Date date);
  using Objects = std::map<std::string, Update>;  // by relative path

  static Result<> add(Objects& objects, Update update, Result<std::vector<std::string>> relativePaths);
  Result<> extendLocksForBackupRecord(const std::string& relativePath);
  Result<> extendLocksForTrees(std::vector<int64_t> treeDbIds);
  Result<> extendLocks(const Objects& objects);
  Result<> extendLock(const std::string& relativePath, Update update);
  Result<> noteFailure(const std::string& relativePath, const Error& error);

  BackupSetDB& index_;
  const BackupSetPaths paths_;
  const StorageLocationFS& slfs_;
  std::atomic<uint64_t>& extendedCount_;
  OpDelegate* const opDelegate_;
  const Date lockUntil_;        // locks that end before it are renewed
  const Date extendLockUntil_;  // to this date
  std::unordered_set<int64_t> visitedTreeDbIds_;
  std::mutex mutex_;  // guards the next
  Failures failures_;
};

}  // namespace kiv
