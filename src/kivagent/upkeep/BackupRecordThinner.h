#pragma once

#include <functional>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/write/BackupSetCleaner.h"
#include "kivagent/activity/RecordsInUse.h"
#include "model/BackupPlan.h"

namespace kiv {

// Applies the retention rules of a plan: deletes the backup records that they don't keep, and then the data that nobody
// needs any more. Archived and locked records take no part; the newest complete one of a folder always stays, also the
// newest without errors, and so do those that a restore reads. Nothing is deleted while that would free nothing.
//
// Belongs to a job that has the backup set for itself, and works on its thread. Reads each record once, however often
// it is called.
class BackupRecordThinner final {
 public:
  using RecordWasDeleted = std::function<void(const std::string& backupFolderUUID, Date created)>;
  struct Environment {
    const BackupRecordReader& reader;
    BackupSetCleaner& cleaner;
    BackupSetDB& index;
    const RecordsInUse& recordsInUse;
    int64_t storageLocationDbId = 0;
    BackupSetCleaner::WriteLine writeLine;   // into the job's activity log
    RecordWasDeleted recordWasDeleted = {};  // may be absent
  };
  // Folders that the plan doesn't have, or no longer backs up, are left alone.
  BackupRecordThinner(BackupPlan plan, std::vector<std::string> storedBackupFolderUUIDs, Environment environment)
      : plan_(std::move(plan)),
        folderUUIDs_(std::move(storedBackupFolderUUIDs)),
        environment_(std::move(environment)) {}

  // Thins the records as of that date, which may be in the future. When one folder fails, the others are thinned all
  // the same; the first error is returned.
  Result<> thinBackupRecordsAsOf(Date date, OpDelegate* opDelegate);
  Result<> thinBackupRecords(OpDelegate* opDelegate) { return thinBackupRecordsAsOf(now(), opDelegate); }

  // What the rules for deleting records need to know of a record.
  struct Record {
    std::string relativePath;
    Date created;
    bool isComplete = false;
    bool hasErrors = false;  // some files may be missing, as they could not be read
    bool archived = false;
    std::optional<Date> lockedUntil;

    bool isArchivedOrLocked() const { return archived || (lockedUntil && *lockedUntil > now()); }
  };
  // Returns nothing when the record is not at the storage location: deleted by another computer, or half deleted.
  static Result<std::optional<Record>> readRecord(const BackupRecordReader& reader, const std::string& relativePath,
                                                  OpDelegate* opDelegate);

 private:
  // The records of a folder that the rules don't keep.
  struct RecordsToDelete {
    const BackupFolderPlan& folder;
    size_t countBefore;  // with those that the rules keep
    std::vector<const Record*> records;
  };
  // Returns nothing when the folder has no records to which the rules apply, or is to be left alone for now.
  Result<std::optional<RecordsToDelete>> findRecordsToDelete(const BackupFolderPlan& folder, Date asOf,
                                                             OpDelegate* opDelegate);
  Result<> deleteRecords(const RecordsToDelete& toDelete, OpDelegate* opDelegate);
  void writeLine(const BackupFolderPlan& folder, const std::string& text) const;
  Result<std::vector<const Record*>> reverseChronoRecords(const std::string& backupFolderUUID, OpDelegate* opDelegate);

  const BackupPlan plan_;
  const std::vector<std::string> folderUUIDs_;
  const Environment environment_;
  std::unordered_map<std::string, Record> records_;  // all that were read, by path
  bool hasDataToRemove_ = false;                     // that only deleted records needed
};

}  // namespace kiv
