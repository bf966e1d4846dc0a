#include "backupset/index/RecordQueries.h"

#include <fmt/format.h>

namespace kiv {

namespace {

Result<std::vector<std::string>> newestFirst(Connection& db, const std::string& backupFolderUUID,
                                             bool includeUnreadable, std::string_view condition,
                                             std::string_view limit = "") {
  const auto sql = fmt::format("SELECT DISTINCT relative_path FROM backup_records WHERE backup_folder_uuid = ?{}{} "
                               "ORDER BY date_created DESC{}",
                               condition, includeUnreadable ? "" : " AND unreadable = 0", limit);
  return allRows(db.query(sql, backupFolderUUID), [](const Statement& row) { return row.text(0); });
}

Result<std::optional<std::string>> newest(Connection& db, const std::string& backupFolderUUID, bool includeUnreadable,
                                          std::string_view condition) {
  auto paths = TRY(newestFirst(db, backupFolderUUID, includeUnreadable, condition, " LIMIT 1"));
  if (paths.empty()) return std::nullopt;
  return std::move(paths.front());
}

constexpr std::string_view kComplete = " AND is_complete = 1";
constexpr std::string_view kIncomplete = " AND is_complete = 0";

template <class... Args>
Result<uint64_t> number(Connection& db, std::string_view sql, const Args&... args) {
  auto row = TRY(db.query(sql, args...));
  TRY(row.next());
  return row.unsignedInteger(0);
}

}  // namespace

Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable) {
  return newestFirst(db, backupFolderUUID, includeUnreadable, "");
}

Result<std::vector<std::string>> relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable) {
  return newestFirst(db, backupFolderUUID, includeUnreadable, kIncomplete);
}

Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable) {
  return newest(db, backupFolderUUID, includeUnreadable, "");
}

Result<std::optional<std::string>> relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable) {
  return newest(db, backupFolderUUID, includeUnreadable, kComplete);
}

Result<std::optional<std::string>> relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID(
    Connection& db, const std::string& backupFolderUUID, bool includeUnreadable) {
  return newest(db, backupFolderUUID, includeUnreadable, kIncomplete);
}

Result<uint64_t> countOfUnreadableBackupRecords(Connection& db) {
  return number(db, "SELECT COUNT(*) FROM backup_records WHERE unreadable = 1");
}

Result<uint64_t> totalStoredBytes(Connection& db) {
  return number(db, "SELECT ifnull((SELECT SUM(length) FROM pack_files), 0) + "
                    "ifnull((SELECT SUM(length) FROM unpacked_blobs), 0)");
}

Result<uint64_t> totalStoredBytesForStorageClass(Connection& db, const std::string& storageClass) {
  return number(db,
                "SELECT ifnull((SELECT SUM(length) FROM pack_files WHERE storage_class = ?1), 0) + "
                "ifnull((SELECT SUM(length) FROM unpacked_blobs WHERE storage_class = ?1), 0)",
                storageClass);
}

Result<BackupRecordTotals> backupRecordTotals(Connection& db) {
  BackupRecordTotals totals;
  totals.backupRecordCount = TRY(number(db, "SELECT COUNT(*) FROM backup_records"));
  totals.contents = BackupRecordTotals::Contents();
  // SQLite takes the other columns from the row with the maximum.
  auto row = TRY(db.query("SELECT contained_files_count, item_size, MAX(date_created) FROM backup_records "
                          "WHERE is_complete = 1 AND unreadable = 0 GROUP BY backup_folder_uuid"));
  while (TRY(row.next())) {
    if (row.isNull(0) || row.isNull(1)) {
      totals.contents.reset();
      break;
    }
    totals.contents->containedFilesCount += row.unsignedInteger(0);
    totals.contents->totalSize += row.unsignedInteger(1);
  }
  return totals;
}

}  // namespace kiv
