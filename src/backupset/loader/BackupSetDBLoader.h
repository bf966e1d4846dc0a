#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/index/Removal.h"
#include "backupset/loader/LegacyTreeSource.h"
#include "backupset/read/BackupRecordReader.h"

namespace kiv {

// Is told of the progress of a load, on the load's thread.
class BackupSetDBLoaderDelegate {
 public:
  virtual ~BackupSetDBLoaderDelegate() = default;
  virtual void backupSetDBLoaderDidProcessItems(uint64_t itemsProcessed, uint64_t countOfLoadedBackupRecords,
                                                uint64_t countOfBackupRecords) = 0;
  // The record can't be loaded, and the index keeps it as unreadable; or a part of it is damaged.
  virtual void backupRecordDidEncounterError(const BackupRecord& backupRecord, const Error& error) = 0;
  // The disk is damaged at a directory of objects. The load goes on without those that can't be read.
  virtual void directoryIsDamaged(const std::string& relativePath) = 0;
};

// Fills the index of a backup set from what the storage location holds: first the objects as they are listed, then the
// backup records, each with its trees and all they refer to. Nobody may write into the set meanwhile.
//
// A load can end at any moment; the next one goes on from there. Made for one job, on whose thread it works.
class BackupSetDBLoader final {
 public:
  static constexpr std::string_view errorDomain = "BackupSetDBLoaderErrorDomain";

  // All that is lent must outlive the loader.
  BackupSetDBLoader(const StorageLocationFS& slfs, const std::string& backupPlanUUID, BackupSetDB& backupSetDB,
                    const BackupRecordReader& backupRecordReader, BlobLocReader& blobLocReader,
                    std::unique_ptr<LegacyTreeSource> legacyTreeSource = std::make_unique<LegacyTreeSource>());

  // The delegates may be absent.
  //
  // Builds the index. A complete index is built anew; an incomplete one keeps what an earlier load has entered.
  Result<> loadWithDelegate(BackupSetDBLoaderDelegate* delegate, OpDelegate* opDelegate);
  // Brings a complete index up to date before a run uses it: enters stored records that it lacks, and finds out which
  // of its records are missing. The index may lack records after a crash, or when it is a copy of an earlier day. It is
  // built anew when objects that were absent are back. Usually there is nothing to do, and this costs a listing for
  // every four months of each folder.
  Result<> loadMissingBackupRecordsWithDelegate(BackupSetDBLoaderDelegate* delegate, OpDelegate* opDelegate);

  // These figures are about the last load.
  uint64_t countOfBackupRecords() const { return countOfBackupRecords_; }  // at the storage location
  uint64_t countOfLoadedBackupRecords() const { return countOfLoadedBackupRecords_; }
  uint64_t countOfUnreadableBackupRecords() const { return countOfUnreadableBackupRecords_; }
  const UnknownUnpackedBlobs& unknownUnpackedBlobs() const { return unknownUnpackedBlobs_; }
  uint64_t packDownloadBytes() const { return stats_.bytesInBucket(DBLStats::kPackDownload); }

  // To be called when an object of a backup set could not be read. Succeeds when the object itself is at fault, and
  // fails when the next attempt may read it.
  static Result<> blameObject(const Error& error, const StorageLocationFS& slfs, const std::string& backupPlanUUID,
                              OpDelegate* opDelegate);

  // The size of the index's cache in KiB, for a machine with that many bytes of memory.
  static int64_t pageCacheSizeForMemory(uint64_t memory);

 private:
  using Load = std::function<Result<>()>;
  Result<> run(BackupSetDBLoaderDelegate* delegate, OpDelegate* opDelegate, const Load& load);
  Result<> withLargePageCache(const Load& load);
  Result<> inTransaction(const std::function<Result<>(Connection&)>& block);
  void beginStage(std::string name);
  void didProcessItem();
  void reportProgress();

  Result<> load();
  Result<> finish();

  // --- Objects ---
  using EnterFile = std::function<Result<>(Connection&, const std::string& relativePath, const Item&)>;
  Result<> enterFilesBelow(const std::string& directory, const EnterFile& enterFile);
  // Nothing for a directory where the disk is damaged.
  Result<std::optional<ItemsByName>> itemsIn(const std::string& directory, OpDelegate* opDelegate);
  Result<> enterUnpackedBlobs();
  Result<> enterPackFiles();
  Result<bool> absentObjectsMayBeBack(OpDelegate* opDelegate);

  // --- Records ---
  enum class Objects { areListed, areThoseOfTheIndex };
  // The difference between the records of the index and those that are stored.
  struct Difference {
    bool indexLacksSome = false;
    std::set<std::string> missing;  // from the storage location
  };
  Result<bool> setMissingBackupRecords(OpDelegate* opDelegate);
  Result<bool> forgetMendedBackupRecords(OpDelegate* opDelegate);
  Result<Difference> compareListedBackupRecords(OpDelegate* opDelegate);
  Result<> loadBackupRecords(Objects objects);
  Result<bool> loadBackupRecord(const std::string& relativePath, const std::string& backupFolderUUID, Objects objects);
  Result<> insertBackupRecord(const BackupRecord& record, const std::string& backupFolderUUID, Objects objects);
  Result<> insertUnreadableBackupRecord(const BackupRecord& record, const std::string& relativePath,
                                        const std::string& backupFolderUUID,
                                        const std::optional<std::string>& badObject);

  const StorageLocationFS& slfs_;
  const std::string backupPlanUUID_;
  const BackupSetPaths paths_;
  BackupSetDB& backupSetDB_;
  const BackupRecordReader& backupRecordReader_;
  BlobLocReader& blobLocReader_;
  const std::unique_ptr<LegacyTreeSource> legacyTreeSource_;

  BackupSetDBLoaderDelegate* delegate_ = nullptr;  // both are set while a load runs
  OpDelegate* opDelegate_ = nullptr;
  DBLStats stats_;
  RowIds rowIds_{stats_};
  BufferSet buffers_{"backup set db loader"};
  std::set<std::string> damagedFiles_;  // and those that were given up
  uint64_t itemsProcessed_ = 0;         // listed objects, and steps of records
  uint64_t countOfBackupRecords_ = 0, countOfLoadedBackupRecords_ = 0, countOfUnreadableBackupRecords_ = 0;
  UnknownUnpackedBlobs unknownUnpackedBlobs_;
};

}  // namespace kiv
