#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "core/crypto/Decryptor.h"
#include "model/BackupPlan.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Removes records from a backup set, and then the objects that no record reaches, as the index knows them. A file is
// removed before its row in the index, so that an interrupted or failed removal is tried again.
//
// Made for one job that has the set for itself and has stored all its records; works on the job's thread.
class BackupSetCleaner final {
 public:
  // No decryptor for a backup set that is not encrypted.
  BackupSetCleaner(const StorageLocationFS& slfs, const BackupPlan& backupPlan, const Decryptor* decryptor,
                   BackupSetDB& index)
      : slfs_(slfs),
        planUUID_(backupPlan.planUUID),
        paths_(planUUID_),
        locksObjects_(backupPlan.objectLockDays.has_value()),
        decryptor_(decryptor),
        index_(index) {}

  // False when the record stays listed, as when it is locked, which is no failure.
  Result<bool> deleteBackupRecordWithRelativePath(const std::string& relativePath, OpDelegate* opDelegate);

  using WriteLine = std::function<void(const std::string& line)>;
  // What to do with objects that no record explained when the index was rebuilt.
  enum class UnknownObjects { stay, ofThisVersionGo, go };
  // Removes the objects that no record reaches. Nothing may be put meanwhile, since new objects have no record yet.
  // Sleeps a tenth of a second every so many iterations, or never if that is 0. Writes lines for the job's activity
  // log, if there is one. While the index doesn't know what some record needs, this removes nothing, says so in the
  // log, and returns false.
  Result<bool> deleteUnreferencedData(UnknownObjects unknownObjects, const WriteLine& writeLine, OpDelegate* opDelegate,
                                      int64_t iterationsBetweenSleeps);
  // Whether the index knows what each record needs, apart from those that are about to be deleted. Otherwise no data
  // can be removed, and deleting records frees nothing.
  Result<bool> canRemoveData(const std::set<std::string>& recordsToDelete, OpDelegate* opDelegate);
  // False when the folder is not empty, and stays.
  Result<bool> deleteBackupFolderIfEmpty(const std::string& backupFolderUUID, OpDelegate* opDelegate);

 private:
  static constexpr std::string_view kBackupRecord = "backup record";
  // Returns the refusal when the file stays because it may be locked, and nothing when the file is gone.
  Result<std::optional<Error>> removeFile(std::string_view what, const std::string& relativePath,
                                          const std::optional<std::string>& versionIds, OpDelegate* opDelegate) const;
  Result<ItemsByName> itemsIn(const std::string& directory, OpDelegate* opDelegate) const;
  Result<bool> isOfThisSet(const std::string& relativePath, OpDelegate* opDelegate);
  void removeCachedFile(const std::string& relativePath) const;
  Result<bool> enterMissingRecords(OpDelegate* opDelegate);
  Result<> checkIndex(OpDelegate* opDelegate);
  Result<> deleteUnreferencedTrees(const WriteLine& writeLine, OpDelegate* opDelegate, int64_t iterationsBetweenSleeps);
  Result<> deleteUnreferencedPackFiles(UnknownObjects unknownObjects, const WriteLine& writeLine,
                                       OpDelegate* opDelegate);
  Result<> deleteUnreferencedUnpackedBlobs(UnknownObjects unknownObjects, OpDelegate* opDelegate);
  Result<bool> mustStay(const UnreferencedFile& file, UnknownObjects unknownObjects, OpDelegate* opDelegate);
  using UpdateLockedUntil = Result<> (*)(Connection& db, const std::string& relativePath, Date date);
  void noteLock(const std::string& relativePath, const Error& refusal, UpdateLockedUntil update);

  const StorageLocationFS& slfs_;
  const std::string planUUID_;
  const BackupSetPaths paths_;
  const bool locksObjects_;
  const Decryptor* const decryptor_;
  BackupSetDB& index_;
  bool indexHasAllRecords_ = false, indexIsSound_ = false;  // as far as this cleaner knows
  std::vector<std::string> ownDirectories_;                 // empty until isOfThisSet() needs them
};

}  // namespace kiv
