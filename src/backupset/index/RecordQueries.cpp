#include <fmt/format.h>

#include "backupset/index/BackupSetDB.h"
#include "backupset/index/TreeIndex.h"
#include "core/base/Text.h"

namespace kiv {

namespace {

Result<std::vector<std::string>> newestFirst(BackupSetDB& index, const std::string& backupFolderUUID,
                                             WhichRecords which, std::string_view condition,
                                             std::string_view limit = "") {
  const auto sql = fmt::format(
      "SELECT DISTINCT relative_path FROM backup_records WHERE backup_folder_uuid = ?{}{} "
      "ORDER BY date_created >= ?, date_created DESC{}",
      condition, which == WhichRecords::readable ? " AND unreadable = 0 AND missing_since IS NULL" : "", limit);
  return index.inDatabase([&](Connection& db) {
    return allRows(db.query(sql, backupFolderUUID, BackupRecord::beginOfFuture()),
                   [](const Statement& row) { return row.text(0); });
  });
}

Result<std::optional<std::string>> newest(BackupSetDB& index, const std::string& backupFolderUUID, WhichRecords which,
                                          std::string_view condition) {
  auto paths = TRY(newestFirst(index, backupFolderUUID, which, condition, " LIMIT 1"));
  if (paths.empty()) return std::nullopt;
  return std::move(paths.front());
}

constexpr std::string_view kComplete = " AND is_complete = 1";
constexpr std::string_view kIncomplete = " AND is_complete = 0";
// The trees that lack data, or trees below them.
constexpr std::string_view kLacking =
    "WITH RECURSIVE lost_packs AS (SELECT id FROM pack_files WHERE is_deleted = 1), "
    "lacking(id) AS (SELECT tree_id FROM absent_trees WHERE tree_id IS NOT NULL "
    "UNION SELECT id FROM trees WHERE pack_file_id IN lost_packs "
    "UNION SELECT referring_tree_id FROM tree_packed_blob_refs WHERE referred_to_packed_blob_id IN "
    "(SELECT id FROM packed_blobs WHERE pack_file_id IN lost_packs) "
    "UNION SELECT referring_tree_id FROM tree_unpacked_blob_refs WHERE referred_to_unpacked_blob_id IN "
    "(SELECT id FROM unpacked_blobs WHERE is_deleted = 1) "
    "UNION SELECT referring_tree_id FROM lacking CROSS JOIN tree_tree_refs ON referred_to_tree_id = lacking.id) ";
const std::string kIsWhole =
    fmt::format(" AND id NOT IN ({}", kLacking) +
    "SELECT backup_record_id FROM lacking CROSS JOIN backup_record_tree_refs ON referred_to_tree_id = lacking.id "
    "UNION SELECT backup_record_id FROM backup_record_packed_blob_refs WHERE referred_to_packed_blob_id IN "
    "(SELECT id FROM packed_blobs WHERE pack_file_id IN lost_packs) "
    "UNION SELECT backup_record_id FROM absent_trees WHERE backup_record_id IS NOT NULL "
    "UNION SELECT backup_record_id FROM backup_record_unpacked_blob_refs WHERE referred_to_unpacked_blob_id IN "
    "(SELECT id FROM unpacked_blobs WHERE is_deleted = 1))";

// Where the trees should be that something in the index refers to.
constexpr std::string_view kAbsentTrees = "SELECT path FROM absent_trees WHERE tree_id IN (SELECT id FROM trees) "
                                          "OR backup_record_id IN (SELECT id FROM backup_records)";
// Also the records that are missing or damaged, and files that could not be read when a record was to be loaded.
const std::string kLostFiles =
    fmt::format("SELECT relative_path AS path FROM backup_records WHERE unreadable = 1 OR missing_since > 0 "
                "UNION {} OR (tree_id IS NULL AND backup_record_id IS NULL)",
                kAbsentTrees);

template <class... Args>
Result<uint64_t> number(BackupSetDB& index, std::string_view sql, const Args&... args) {
  return index.inDatabase([&](Connection& db) -> Result<uint64_t> {
    auto row = TRY(db.query(sql, args...));
    TRY(row.next());
    return row.unsignedInteger(0);
  });
}

}  // namespace

Result<std::vector<std::string>> BackupSetDB::relativePathsOfBackupRecords() {
  return inDatabase([](Connection& db) {
    return allRows(db.query("SELECT relative_path FROM backup_records"),
                   [](const Statement& row) { return row.text(0); });
  });
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfBackupRecordsBeingStored() {
  return inDatabase([](Connection& db) {
    return allRows(db.query("SELECT relative_path FROM backup_records WHERE unreadable = ?", kRecordIsBeingStored),
                   [](const Statement& row) { return row.text(0); });
  });
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfMissingBackupRecords() {
  return inDatabase([](Connection& db) {
    return allRows(db.query("SELECT relative_path FROM backup_records WHERE missing_since > 0 ORDER BY date_created"),
                   [](const Statement& row) { return row.text(0); });
  });
}

Result<bool> BackupSetDB::hadBackupRecord(const std::string& relativePath) {
  return inDatabase([&](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM removed_records WHERE path = ?", relativePath));
    return row.next();
  });
}

Result<std::vector<std::string>> BackupSetDB::reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
    const std::string& backupFolderUUID, WhichRecords which) {
  return newestFirst(*this, backupFolderUUID, which, "");
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfWholeBackupRecordsForBackupFolderUUID(
    const std::string& backupFolderUUID) {
  return newestFirst(*this, backupFolderUUID, WhichRecords::readable, kIsWhole);
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
    const std::string& backupFolderUUID, WhichRecords which) {
  return newestFirst(*this, backupFolderUUID, which, kIncomplete);
}

Result<std::optional<std::string>> BackupSetDB::relativePathOfLatestBackupRecordForBackupFolderUUID(
    const std::string& backupFolderUUID, WhichRecords which) {
  return newest(*this, backupFolderUUID, which, "");
}

Result<std::optional<std::string>> BackupSetDB::relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
    const std::string& backupFolderUUID, WhichRecords which) {
  return newest(*this, backupFolderUUID, which, kComplete);
}

Result<std::optional<std::string>> BackupSetDB::relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID(
    const std::string& backupFolderUUID, WhichRecords which) {
  return newest(*this, backupFolderUUID, which, kIncomplete);
}

Result<uint64_t> BackupSetDB::countOfUnreadableBackupRecords() {
  return number(*this, "SELECT COUNT(*) FROM backup_records WHERE unreadable <> 0");
}

Result<std::set<std::string>> BackupSetDB::directoriesOfAbsentTrees() {
  std::set<std::string> directories;
  const auto paths = TRY(inDatabase([](Connection& db) {
    return allRows(db.query(kAbsentTrees), [](const Statement& row) { return row.text(0); });
  }));
  for (const auto& path : paths) directories.insert(stringByDeletingLastPathComponent(path));
  return directories;
}

Result<std::set<std::string>> BackupSetDB::relativePathsOfBackupRecordsWithUnknownNeeds() {
  const auto paths = TRY(inDatabase([](Connection& db) {
    return allRows(db.query("WITH RECURSIVE waited_for AS (SELECT * FROM absent_trees WHERE path NOT IN given_up), "
                            "above(id) AS (SELECT tree_id FROM waited_for WHERE tree_id IS NOT NULL "
                            "UNION SELECT referring_tree_id FROM above "
                            "CROSS JOIN tree_tree_refs ON referred_to_tree_id = above.id) "
                            "SELECT relative_path FROM backup_records "
                            "WHERE (unreadable <> 0 AND relative_path NOT IN given_up) "
                            "OR id IN (SELECT backup_record_id FROM waited_for) "
                            "OR id IN (SELECT backup_record_id FROM above "
                            "CROSS JOIN backup_record_tree_refs ON referred_to_tree_id = above.id)"),
                   [](const Statement& row) { return row.text(0); });
  }));
  return std::set<std::string>(paths.begin(), paths.end());
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfLostFiles() {
  return inDatabase([](Connection& db) {
    return allRows(db.query(fmt::format("SELECT path FROM ({}) WHERE path NOT IN given_up", kLostFiles)),
                   [](const Statement& row) { return row.text(0); });
  });
}

Result<> BackupSetDB::giveUpLostFiles() {
  const auto missing = TRY(relativePathsOfMissingBackupRecords());
  return inTransaction(
      [&](Connection& db) -> Result<> {
        TRY(db.execute("INSERT OR IGNORE INTO given_up " + kLostFiles));
        for (const std::string& path : missing) TRY(deleteBackupRecord(db, path));
        return {};
      },
      Durability::full);
}

Result<bool> BackupSetDB::hasGivenUpFiles() {
  return inDatabase([](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM given_up"));
    return row.next();
  });
}

Result<std::unordered_set<std::string>> BackupSetDB::identifiersOfTreesThatLackData() {
  const auto identifiers = TRY(inDatabase([](Connection& db) {
    return allRows(db.query(fmt::format("{}SELECT blob_identifier FROM trees WHERE id IN lacking", kLacking)),
                   [](const Statement& row) { return row.text(0); });
  }));
  return std::unordered_set<std::string>(identifiers.begin(), identifiers.end());
}

Result<uint64_t> BackupSetDB::totalStoredBytes() {
  return number(*this, "SELECT ifnull((SELECT SUM(length) FROM pack_files), 0) + "
                       "ifnull((SELECT SUM(length) FROM unpacked_blobs), 0)");
}

Result<uint64_t> BackupSetDB::totalStoredBytesForStorageClass(const std::string& storageClass) {
  return number(*this,
                "SELECT ifnull((SELECT SUM(length) FROM pack_files WHERE storage_class = ?1), 0) + "
                "ifnull((SELECT SUM(length) FROM unpacked_blobs WHERE storage_class = ?1), 0)",
                storageClass);
}

Result<uint64_t> BackupSetDB::neededBytes(const std::optional<std::string>& storageClass) {
  return number(
      *this,
      "SELECT ifnull((SELECT SUM(length) FROM pack_files pf WHERE (?1 IS NULL OR storage_class = ?1) "
      "AND (EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pf.id) "
      "OR EXISTS (SELECT 1 FROM trees WHERE pack_file_id = pf.id))), 0) + "
      "ifnull((SELECT SUM(length) FROM unpacked_blobs ub WHERE (?1 IS NULL OR storage_class = ?1) "
      "AND (EXISTS (SELECT 1 FROM tree_unpacked_blob_refs WHERE referred_to_unpacked_blob_id = ub.id) "
      "OR EXISTS (SELECT 1 FROM backup_record_unpacked_blob_refs WHERE referred_to_unpacked_blob_id = ub.id))), 0)",
      storageClass);
}

Result<BackupRecordTotals> BackupSetDB::backupRecordTotals() {
  return inDatabase([](Connection& db) -> Result<BackupRecordTotals> {
    BackupRecordTotals totals{.contents = BackupRecordTotals::Contents()};
    auto count = TRY(db.query("SELECT COUNT(*) FROM backup_records"));
    TRY(count.next());
    totals.backupRecordCount = count.unsignedInteger(0);
    // SQLite takes the other columns from the row with the maximum.
    auto row = TRY(db.query("SELECT contained_files_count, item_size, MAX(iif(date_created < ?, date_created, 0)) "
                            "FROM backup_records WHERE is_complete = 1 AND unreadable = 0 AND missing_since IS NULL "
                            "GROUP BY backup_folder_uuid",
                            BackupRecord::beginOfFuture()));
    while (TRY(row.next())) {
      if (row.isNull(0) || row.isNull(1)) {
        totals.contents.reset();
        break;
      }
      totals.contents->containedFilesCount += row.unsignedInteger(0);
      totals.contents->totalSize += row.unsignedInteger(1);
    }
    return totals;
  });
}

}  // namespace kiv
