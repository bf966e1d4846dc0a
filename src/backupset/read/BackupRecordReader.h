#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "core/crypto/Decryptor.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Finds and reads the backup records of one backup set. Every record read is kept on this computer.
// Never changes; any thread may use it.
class BackupRecordReader final {
 public:
  static constexpr std::string_view errorDomain = "BackupRecordReaderErrorDomain";

  // No decryptor for a backup set that is not encrypted. All must outlive the reader.
  BackupRecordReader(const StorageLocationFS& slfs, std::string backupSetUUID, const Decryptor* decryptor)
      : slfs_(slfs), backupSetUUID_(std::move(backupSetUUID)), decryptor_(decryptor) {}

  Result<BackupRecord> backupRecordWithRelativePath(const std::string& relativePath, OpDelegate* opDelegate,
                                                    BackupRecord::Errors errors = BackupRecord::Errors::counted) const;
  // After a failed read: whether the storage location now has the file, or says that it is missing. Then the record
  // itself is at fault.
  bool locationAnswersFor(const std::string& relativePath, OpDelegate* opDelegate) const;

  struct Page {
    std::vector<BackupRecord> backupRecords;  // newest first
    std::optional<Date> nextStartDate;        // of the next page, if there is more
  };
  // Gives records from the start date backwards, or from the newest; all of them if the limit is 0. Damaged records are
  // left out, unless there are no others.
  Result<Page> reverseChronoBackupRecordsForBackupFolderUUID(const std::string& backupFolderUUID,
                                                             std::optional<Date> startDate, size_t limit,
                                                             OpDelegate* opDelegate) const;
  // These two fail with -2 when there is none.
  Result<BackupRecord> latestBackupRecordForBackupFolderUUID(const std::string& backupFolderUUID,
                                                             OpDelegate* opDelegate) const;
  Result<BackupRecord> latestCompleteBackupRecordForBackupFolderUUID(const std::string& backupFolderUUID,
                                                                     OpDelegate* opDelegate) const;
  // The plan as the newest record of some folder has it; -2 when there is none.
  Result<Json> backupPlanJSONFromLatestBackupRecord(OpDelegate* opDelegate) const;

  // The creation date in the relative path of a record, in whole seconds.
  static std::optional<Date> creationDate(std::string_view relativePath);

  // The folders that the storage location lists.
  Result<std::vector<std::string>> backupFolderUUIDs(OpDelegate* opDelegate) const;
  // The folders that have backups of version 5 without records, which a later run will make.
  Result<std::set<std::string>> unfinishedFolderUUIDs(OpDelegate* opDelegate) const;
  Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, OpDelegate* opDelegate) const;
  Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, OpDelegate* opDelegate) const;
  // The date of the oldest record that the next backup needs, to take deleted files from it that newer records lack.
  // Usually they lack none, and the date is Date::max().
  Result<Date> beginOfNeededRecords(const std::string& backupFolderUUID, OpDelegate* opDelegate) const;

 private:
  using Visit = std::function<Result<bool>(const std::string& relativePath, Date created)>;
  // Visits the records, newest first, until the visitor returns false.
  Result<> visitRecordFiles(const std::string& backupFolderUUID, OpDelegate* opDelegate, const Visit& visit) const;
  Result<BackupRecord> latest(const std::string& backupFolderUUID, bool onlyComplete, OpDelegate* opDelegate) const;

  const StorageLocationFS& slfs_;
  const std::string backupSetUUID_;
  const Decryptor* const decryptor_;
};

}  // namespace kiv
