#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/sqlite/Database.h"

// Which backup records there are and how much the set holds. These run inside a block of BackupSetDB.
// Unreadable records are those that could not be read when the index was rebuilt.
namespace kiv {

// Relative paths of a folder's records, newest first.
Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable);
Result<std::vector<std::string>> relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable);

// The newest record, if there is one.
Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable);
Result<std::optional<std::string>> relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable);
Result<std::optional<std::string>> relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable);

Result<uint64_t> countOfUnreadableBackupRecords(Connection& db);

// The size of all pack files and standalone blobs.
Result<uint64_t> totalStoredBytes(Connection& db);
Result<uint64_t> totalStoredBytesForStorageClass(Connection& db, const std::string& storageClass);

struct BackupRecordTotals {
  // Of the newest complete record of each folder.
  struct Contents {
    uint64_t containedFilesCount = 0;
    uint64_t totalSize = 0;
  };
  uint64_t backupRecordCount = 0;
  std::optional<Contents> contents;  // absent when one of these records doesn't tell
};
Result<BackupRecordTotals> backupRecordTotals(Connection& db);

}  // namespace kiv
