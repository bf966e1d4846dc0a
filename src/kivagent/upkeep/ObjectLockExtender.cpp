#include "kivagent/upkeep/ObjectLockExtender.h"

#include "backupset/index/ObjectLocks.h"
#include "core/base/InParallel.h"
#include "core/base/ZoLog.h"

namespace kiv {

constexpr size_t kTreesPerStep = 1000;

Result<> ObjectLockExtender::add(Objects& objects, Update update, Result<std::vector<std::string>> relativePaths) {
  const auto paths = TRY(std::move(relativePaths));
  for (const std::string& path : paths) objects[path] = update;
  return {};
}

ObjectLockExtender::ObjectLockExtender(BackupSetDB& index, const BackupPlan& plan, const StorageLocationFS& slfs,
                                       std::atomic<uint64_t>& extendedCount, OpDelegate* opDelegate)
    : index_(index),
      paths_(plan.planUUID),
      slfs_(slfs),
      extendedCount_(extendedCount),
      opDelegate_(opDelegate),
      lockUntil_(addDays(now(), static_cast<double>(plan.objectLockDays.value_or(0)))),
      extendLockUntil_(addDays(now(), static_cast<double>(plan.objectLockDays.value_or(0)) +
                                          static_cast<double>(plan.objectLockUpdateIntervalDays))) {}

Result<ObjectLockExtender::Failures> ObjectLockExtender::extendObjectLocks(const std::vector<Folder>& folders) {
  for (const Folder& folder : folders) {
    TRY(extendLock(paths_.backupFolderInfo(folder.uuid), nullptr));
    if (folder.latestCompleteBackupRecord) TRY(extendLocksForBackupRecord(*folder.latestCompleteBackupRecord));
  }
  LOG_INFO("extended object locks on {} object(s), failed on {}", extendedCount_.load(), failures_.count);
  return failures_;
}

Result<> ObjectLockExtender::extendLocksForBackupRecord(const std::string& relativePath) {
  TRY(extendLock(relativePath, nullptr));
  const int64_t dbId = TRY(index_.dbIdForBackupRecordWithRelativePath(relativePath));
  Objects objects;
  std::vector<int64_t> treeDbIds;
  TRY(index_.inDatabase([&](Connection& db) -> Result<> {
    TRY(add(objects, updateLockedUntilForPackFileWithRelativePath,
            packFileRelativePathsForBackupRecordPackedBlobsWithLockedUntilBefore(db, lockUntil_, dbId)));
    TRY(add(objects, updateLockedUntilForUnpackedBlobWithRelativePath,
            relativePathsForBackupRecordUnpackedBlobsWithLockedUntilBefore(db, lockUntil_, dbId)));
    treeDbIds = TRY(dbIdsForBackupRecordTreesWithBackupRecordDbId(db, dbId));
    return {};
  }));
  TRY(extendLocks(objects));
  return extendLocksForTrees(std::move(treeDbIds));
}

Result<> ObjectLockExtender::extendLocksForTrees(std::vector<int64_t> treeDbIds) {
  while (!treeDbIds.empty()) {
    TRY(shouldContinue(opDelegate_));
    Objects objects;
    const auto visit = [&](Connection& db, int64_t dbId) -> Result<> {
      const auto ownPack = TRY(packFileRelativePathForTreeWithDbId(db, dbId, lockUntil_));
      if (ownPack) objects[*ownPack] = updateLockedUntilForPackFileWithRelativePath;
      TRY(add(objects, updateLockedUntilForPackFileWithRelativePath,
              packFileRelativePathsForPackedBlobsForTreeWithDbId(db, dbId, lockUntil_)));
      TRY(add(objects, updateLockedUntilForUnpackedBlobWithRelativePath,
              relativePathsForUnpackedBlobsForTreeWithDbId(db, dbId, lockUntil_)));
      const auto children = TRY(referredToTreeDbIdsForTreeDbId(db, dbId));
      treeDbIds.insert(treeDbIds.end(), children.begin(), children.end());
      return {};
    };
    TRY(index_.inDatabase([&](Connection& db) -> Result<> {
      for (size_t i = 0; i < kTreesPerStep && !treeDbIds.empty(); ++i) {
        const int64_t dbId = treeDbIds.back();
        treeDbIds.pop_back();
        if (visitedTreeDbIds_.insert(dbId).second) TRY(visit(db, dbId));
      }
      return {};
    }));
    TRY(extendLocks(objects));
  }
  return {};
}

Result<> ObjectLockExtender::extendLocks(const Objects& objects) {
  return inParallel(objects, [&](const auto& object) { return extendLock(object.first, object.second); });
}

Result<> ObjectLockExtender::extendLock(const std::string& relativePath, Update update) {
  TRY(shouldContinue(opDelegate_));
  const auto locked = slfs_.lockFileAtRelativePath(relativePath, extendLockUntil_, opDelegate_);
  if (!locked) return noteFailure(relativePath, locked.error());
  if (update) TRY(index_.inTransaction([&](Connection& db) { return update(db, relativePath, extendLockUntil_); }));
  ++extendedCount_;
  return {};
}

Result<> ObjectLockExtender::noteFailure(const std::string& relativePath, const Error& error) {
  TRY(shouldContinue(opDelegate_));
  // Every run locks the set's configuration. When not even that can be locked now, the fault is not this object's, and
  // going on with the others would be in vain.
  if (!error.isNotFound()) TRY(slfs_.lockFileAtRelativePath(paths_.backupConfig(), extendLockUntil_, opDelegate_));
  LOG_ERROR("failed to extend the object lock on {}: {}", relativePath, error);
  const std::lock_guard lock(mutex_);
  ++failures_.count;
  failures_.anyIsMissing |= error.isNotFound();
  if (!failures_.first) failures_.first = error;
  return {};
}

}  // namespace kiv
