#include "backupset/index/Removal.h"

#include <algorithm>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Names.h"
#include "backupset/index/Schema.h"
#include "backupset/index/TreeIndex.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

Result<std::vector<UnreferencedFile>> files(Result<Statement> query) {
  return allRows(std::move(query), [](const Statement& row) {
    return UnreferencedFile{
        .relativePath = pathOf(row), .versionIds = row.optionalText(2), .isUnknown = row.integer(3) != 0};
  });
}

}  // namespace

Result<bool> deleteBackupRecord(Connection& db, const std::string& relativePath) {
  // Several rows may have the same path.
  const auto dbIds =
      TRY(allRows(db.query("DELETE FROM backup_records WHERE relative_path = ? RETURNING id", relativePath),
                  [](const Statement& row) { return row.integer(0); }));
  for (const auto dbId : dbIds) {
    TRY(db.execute("DELETE FROM backup_record_tree_refs WHERE backup_record_id = ?", dbId));
    TRY(db.execute("DELETE FROM backup_record_unpacked_blob_refs WHERE backup_record_id = ?", dbId));
    TRY(db.execute("DELETE FROM backup_record_packed_blob_refs WHERE backup_record_id = ?", dbId));
  }
  if (!dbIds.empty()) TRY(db.execute("INSERT OR IGNORE INTO removed_records VALUES (?)", relativePath));
  return !dbIds.empty();
}

// Waits for the disk, as the record's file may be removed next.
Result<> BackupSetDB::deleteBackupRecordWithRelativePath(const std::string& relativePath) {
  return inTransaction(
      [&](Connection& db) -> Result<> {
        if (TRY(deleteBackupRecord(db, relativePath))) return {};
        return fail(kBackupSetDBErrorDomain, code::kNotFound, "backup record not found in database: " + relativePath);
      },
      Durability::full);
}

Result<bool> BackupSetDB::markBackupRecordForDeletion(const std::string& relativePath) {
  return inTransaction(
      [&](Connection& db) -> Result<bool> {
        auto missing =
            TRY(db.query("SELECT 1 FROM backup_records WHERE relative_path = ? AND missing_since > 0", relativePath));
        if (TRY(missing.next())) return false;
        TRY(db.execute("UPDATE backup_records SET missing_since = 0 WHERE relative_path = ?", relativePath));
        return true;
      },
      Durability::full);
}

Result<> BackupSetDB::backupRecordStays(const std::string& relativePath) {
  return inTransaction([&](Connection& db) -> Result<> {
    TRY(db.execute("UPDATE backup_records SET missing_since = NULL WHERE relative_path = ?", relativePath));
    return {};
  });
}

Result<> setInvalidWhatNoStoredRecordNeeds(Connection& db) {
  const auto trees =
      TRY(db.execute("UPDATE trees SET valid = 0 WHERE valid = 1 AND id NOT IN (WITH RECURSIVE needed(id) AS ("
                     "SELECT referred_to_tree_id FROM backup_record_tree_refs "
                     "CROSS JOIN backup_records ON id = backup_record_id WHERE missing_since IS NULL "
                     "UNION SELECT refs.referred_to_tree_id FROM needed "
                     "CROSS JOIN tree_tree_refs refs ON refs.referring_tree_id = needed.id) SELECT id FROM needed)"));
  size_t blobs = 0;
  for (const std::string_view kind : {"packed", "unpacked"})
    blobs += TRY(db.execute(fmt::format(
        "UPDATE {0}_blobs SET valid = 0 WHERE valid = 1 "
        "AND NOT EXISTS (SELECT 1 FROM backup_record_{0}_blob_refs CROSS JOIN backup_records ON id = backup_record_id "
        "WHERE referred_to_{0}_blob_id = {0}_blobs.id AND missing_since IS NULL) "
        "AND NOT EXISTS (SELECT 1 FROM tree_{0}_blob_refs CROSS JOIN trees ON trees.id = referring_tree_id "
        "WHERE referred_to_{0}_blob_id = {0}_blobs.id AND trees.valid = 1)",
        kind)));
  LOG_INFO("{} trees and {} blobs are out of reuse", trees, blobs);
  return {};
}

Result<bool> BackupSetDB::setMissingBackupRecords(const std::set<std::string>& relativePaths) {
  struct Record {
    std::string relativePath;
    Date since, lastLook;
    bool isUnreadable;
  };
  return inTransaction([&](Connection& db) -> Result<bool> {
    bool mustBeLoadedAgain = false;
    const auto missing = TRY(allRows(
        db.query("SELECT relative_path, missing_since, ifnull(missing_seen, missing_since), unreadable = 1 "
                 "FROM backup_records WHERE missing_since >= 0"),
        [](const Statement& row) {
          return Record{row.text(0), row.date(1).value_or(Date()), row.date(2).value_or(Date()), row.integer(3) != 0};
        }));
    for (const auto& [relativePath, since, lastLook, isUnreadable] : missing) {
      const bool isBack = !relativePaths.contains(relativePath);
      const bool isBeingDeleted = since == Date();
      // The clock may be years ahead or behind for a while. So of the time since the last look, a month counts at most.
      const auto passed = now() - lastLook;
      const Date countsSince =
          std::max<Date>(since + passed - std::clamp<Date::duration>(passed, {}, std::chrono::days(31)),
                         Date(std::chrono::seconds(1)));
      const bool isGivenUp = !isBeingDeleted && countsSince < now() - kLongestAbsence;
      if (isBack && !isUnreadable) {
        TRY(db.execute("UPDATE backup_records SET missing_since = NULL, missing_seen = NULL WHERE relative_path = ?",
                       relativePath));
      } else if (isBack || isBeingDeleted || isGivenUp) {
        if (!isBack && isGivenUp) TRY(db.execute("INSERT OR IGNORE INTO given_up VALUES (?)", relativePath));
        TRY(deleteBackupRecord(db, relativePath));
        mustBeLoadedAgain |= isBack;
      } else {
        TRY(db.execute("UPDATE backup_records SET missing_since = ?, missing_seen = ? WHERE relative_path = ?",
                       countsSince, now(), relativePath));
      }
    }
    size_t newlyMissing = 0;
    for (const std::string& relativePath : relativePaths)
      newlyMissing += TRY(
          db.execute("UPDATE backup_records SET missing_since = ? WHERE relative_path = ? AND missing_since IS NULL",
                     now(), relativePath));
    if (newlyMissing > 0) TRY(setInvalidWhatNoStoredRecordNeeds(db));
    return mustBeLoadedAgain;
  });
}

Result<UnreferencedTrees> BackupSetDB::unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit) {
  return inDatabase([&](Connection& db) -> Result<UnreferencedTrees> {
    UnreferencedTrees trees{.highestTreeDbId = treeDbId};
    auto row =
        TRY(db.query("SELECT pfrd.path, pf.filename, t.offset, t.length, t.blob_identifier, pf.is_large_pack, t.id "
                     "FROM trees t CROSS JOIN pack_files pf CROSS JOIN relative_dirs pfrd "
                     "WHERE t.id < ? AND pf.id = t.pack_file_id AND pf.relative_dir_id = pfrd.id "
                     "AND NOT EXISTS (SELECT 1 FROM backup_record_tree_refs WHERE referred_to_tree_id = t.id) "
                     "AND NOT EXISTS (SELECT 1 FROM tree_tree_refs WHERE referred_to_tree_id = t.id) "
                     "ORDER BY t.id DESC LIMIT ?",
                     treeDbId, limit));
    while (TRY(row.next())) {
      if (trees.blobLocs.empty()) trees.highestTreeDbId = row.integer(6);
      trees.blobLocs.push_back({.blobIdentifier = row.text(4),
                                .isPacked = true,
                                .isLargePack = row.integer(5) != 0,
                                .relativePath = pathOf(row),
                                .offset = row.unsignedInteger(2),
                                .length = row.unsignedInteger(3)});
    }
    return trees;
  });
}

Result<> BackupSetDB::deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs) {
  waitingRows_.forgetPlaces();
  return inTransaction([&](Connection& db) -> Result<> {
    for (const auto& blobLoc : blobLocs) {
      // The writer and the loader may each have a row for the same place, and the other one may be in use.
      auto row = TRY(db.query("SELECT t.id FROM relative_dirs rd, pack_files pf, trees t WHERE rd.path = ? "
                              "AND pf.relative_dir_id = rd.id AND pf.filename = ? AND t.pack_file_id = pf.id "
                              "AND t.blob_identifier = ? AND t.offset = ? AND t.length = ? "
                              "AND NOT EXISTS (SELECT 1 FROM backup_record_tree_refs WHERE referred_to_tree_id = t.id) "
                              "AND NOT EXISTS (SELECT 1 FROM tree_tree_refs WHERE referred_to_tree_id = t.id)",
                              stringByDeletingLastPathComponent(*blobLoc.relativePath),
                              lastPathComponent(*blobLoc.relativePath), blobLoc.blobIdentifier, blobLoc.offset,
                              blobLoc.length));
      if (!TRY(row.next()))
        return fail(kBackupSetDBErrorDomain, code::kNotFound,
                    fmt::format("tree {} not found in database, or in use", blobLoc.description()));
      const auto dbId = row.integer(0);
      TRY(db.execute("DELETE FROM tree_unpacked_blob_refs WHERE referring_tree_id = ?", dbId));
      TRY(db.execute("DELETE FROM tree_packed_blob_refs WHERE referring_tree_id = ?", dbId));
      TRY(db.execute("DELETE FROM tree_tree_refs WHERE referring_tree_id = ?", dbId));
      TRY(db.execute("DELETE FROM trees WHERE id = ?", dbId));
    }
    return {};
  });
}

constexpr const char* kUnreferencedPackedBlobs =
    " FROM packed_blobs WHERE "
    "NOT EXISTS (SELECT 1 FROM tree_packed_blob_refs WHERE referred_to_packed_blob_id = packed_blobs.id) "
    "AND NOT EXISTS (SELECT 1 FROM backup_record_packed_blob_refs WHERE referred_to_packed_blob_id = packed_blobs.id)";

Result<bool> BackupSetDB::containsUnreferencedPackedBlobs() {
  return inDatabase([](Connection& db) -> Result<bool> {
    auto row = TRY(db.query(fmt::format("SELECT 1{} LIMIT 1", kUnreferencedPackedBlobs)));
    return row.next();
  });
}

Result<> BackupSetDB::deleteUnreferencedPackedBlobs() {
  waitingRows_.forgetPlaces();
  return inTransaction([](Connection& db) -> Result<> {
    const auto deleted = TRY(db.execute(fmt::format("DELETE{}", kUnreferencedPackedBlobs)));
    LOG_DEBUG("deleted {} unreferenced packed blobs", deleted);
    return {};
  });
}

Result<std::vector<UnreferencedFile>> BackupSetDB::unreferencedPackFilesWithIncludeUnknown(bool includeUnknown) {
  // Packs that hold nothing but commits of version 5 are unknown, too. Version 5 could not read its backups without
  // them, so they stay as long as there are trees beside them.
  auto unreferenced = TRY(inDatabase([&](Connection& db) -> Result<std::vector<UnreferencedFile>> {
    return files(
        db.query("SELECT pfrd.path, pf.filename, pf.version_ids, pf.unknown FROM pack_files pf, relative_dirs pfrd "
                 "WHERE NOT EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pf.id) "
                 "AND NOT EXISTS (SELECT 1 FROM trees WHERE pack_file_id = pf.id) AND pf.relative_dir_id = pfrd.id "
                 "AND (pf.locked_until IS NULL OR pf.locked_until < ?) "
                 "AND (pf.unknown = 0 OR (? AND NOT (pfrd.path LIKE '%/packsets/%-trees' AND pf.relative_dir_id IN "
                 "(SELECT relative_dir_id FROM pack_files WHERE id IN (SELECT pack_file_id FROM trees)))))",
                 now(), includeUnknown));
  }));
  if (!unreferenced.empty()) TRY(waitingRows_.waitForDisk());
  return unreferenced;
}

Result<> BackupSetDB::deletePackFileWithRelativePath(const std::string& relativePath) {
  return inTransaction([&](Connection& db) -> Result<> {
    TRY(db.execute("DELETE FROM pack_files WHERE relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?) "
                   "AND filename = ?",
                   stringByDeletingLastPathComponent(relativePath), lastPathComponent(relativePath)));
    return {};
  });
}

Result<std::vector<UnreferencedFile>> BackupSetDB::unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown) {
  auto unreferenced = TRY(inDatabase([&](Connection& db) -> Result<std::vector<UnreferencedFile>> {
    return files(
        db.query("SELECT rd.path, b.filename, b.version_ids, b.stretch_encryption_key IS NULL OR b.compression_type IS "
                 "NULL FROM unpacked_blobs b, relative_dirs rd "
                 "WHERE b.relative_dir_id = rd.id "
                 "AND NOT EXISTS (SELECT 1 FROM tree_unpacked_blob_refs WHERE referred_to_unpacked_blob_id = b.id) "
                 "AND NOT EXISTS (SELECT 1 FROM backup_record_unpacked_blob_refs WHERE referred_to_unpacked_blob_id = "
                 "b.id) AND (b.locked_until IS NULL OR b.locked_until < ?) "
                 "AND (? OR (b.stretch_encryption_key IS NOT NULL AND b.compression_type IS NOT NULL))",
                 now(), includeUnknown));
  }));
  if (!unreferenced.empty()) TRY(waitingRows_.waitForDisk());
  return unreferenced;
}

Result<> BackupSetDB::deleteUnpackedBlobWithRelativePath(const std::string& relativePath) {
  return inTransaction([&](Connection& db) -> Result<> {
    const auto deleted = TRY(
        db.execute("DELETE FROM unpacked_blobs WHERE relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?) "
                   "AND filename = ?",
                   stringByDeletingLastPathComponent(relativePath), lastPathComponent(relativePath)));
    if (deleted != 1)
      return fail(kBackupSetDBErrorDomain, -1,
                  fmt::format("unexpected delete of {} rows from unpacked_blobs table", deleted));
    return {};
  });
}

// Packs that were not stored, and packs that have no row although objects name them.
constexpr const char* kLostPacks =
    "lost_packs(id) AS (SELECT id FROM pack_files WHERE committed = 0 "
    "UNION SELECT pack_file_id FROM packed_blobs WHERE pack_file_id > (SELECT ifnull(max(id), 0) FROM pack_files) "
    "UNION SELECT pack_file_id FROM trees WHERE pack_file_id > (SELECT ifnull(max(id), 0) FROM pack_files))";

Result<> BackupSetDB::setUncommittedInvalid() {
  return inTransaction([](Connection& db) -> Result<> {
    TRY(reservePackFileDbIds(db, 0));
    // A tree can be stored before the blobs and trees that it refers to. No record refers to such a tree.
    const auto trees =
        TRY(db.execute(fmt::format("UPDATE trees SET valid = 0 WHERE valid = 1 AND id IN ("
                                   "WITH RECURSIVE {}, lost(id) AS ("
                                   "SELECT t.id FROM lost_packs lp CROSS JOIN trees t ON t.pack_file_id = lp.id "
                                   "UNION SELECT refs.referring_tree_id FROM lost_packs lp "
                                   "CROSS JOIN packed_blobs pb ON pb.pack_file_id = lp.id "
                                   "CROSS JOIN tree_packed_blob_refs refs ON refs.referred_to_packed_blob_id = pb.id "
                                   "UNION SELECT refs.referring_tree_id FROM lost "
                                   "CROSS JOIN tree_tree_refs refs ON refs.referred_to_tree_id = lost.id) "
                                   "SELECT id FROM lost)",
                                   kLostPacks)));
    const auto blobs = TRY(db.execute(fmt::format("WITH {} UPDATE packed_blobs SET valid = 0 WHERE valid = 1 "
                                                  "AND pack_file_id IN (SELECT id FROM lost_packs)",
                                                  kLostPacks)));
    if (trees || blobs) LOG_INFO("an interrupted run left {} trees and {} packed blobs incomplete", trees, blobs);
    return {};
  });
}

// Trees in other packs that need these objects stay valid. Such a tree is reused only for a directory whose nodes still
// name these places, and a new tree for it would name them as well.
Result<> BackupSetDB::setInvalidForPackFileWithRelativePath(const std::string& relativePath) {
  return inTransaction([&](Connection& db) -> Result<> {
    // Lost data take no space, so that they must not count in a budget. A pack of trees keeps its length, by which the
    // loader sees whether the file has changed.
    if (TRY(db.execute("UPDATE unpacked_blobs SET is_deleted = 1, valid = 0, length = 0 WHERE filename = ? "
                       "AND relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?)",
                       lastPathComponent(relativePath), stringByDeletingLastPathComponent(relativePath))))
      return {};
    const auto packFileDbId = TRY(selectDbIdForPackFileWithRelativePath(db, relativePath));
    TRY(db.execute("UPDATE pack_files SET is_deleted = 1 WHERE id = ?", packFileDbId));
    if (TRY(db.execute("UPDATE packed_blobs SET valid = 0 WHERE pack_file_id = ?", packFileDbId)))
      TRY(db.execute("UPDATE pack_files SET length = 0 WHERE id = ?", packFileDbId));
    TRY(db.execute("UPDATE trees SET valid = 0 WHERE pack_file_id = ?", packFileDbId));
    return {};
  });
}

Result<std::vector<std::string>> BackupSetDB::relativePathsOfBlobPacks(BlobPacks which) {
  return inDatabase([&](Connection& db) {
    return paths(db.query("SELECT rd.path, pf.filename FROM pack_files pf, relative_dirs rd WHERE pf.is_deleted = ?1 "
                          "AND pf.committed = 1 AND pf.storage_class != 'GLACIER_VAULT' AND rd.id = pf.relative_dir_id "
                          "AND EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pf.id) "
                          "UNION ALL SELECT rd.path, ub.filename FROM unpacked_blobs ub, relative_dirs rd "
                          "WHERE ub.is_deleted = ?1 AND ub.storage_class != 'GLACIER_VAULT' "
                          "AND rd.id = ub.relative_dir_id",
                          which == BlobPacks::lost));
  });
}

Result<> BackupSetDB::lostPackFileIsBack(const std::string& relativePath, const Item& item) {
  return inTransaction([&](Connection& db) -> Result<> {
    for (const std::string_view table : {"pack_files", "unpacked_blobs"})
      TRY(db.execute(fmt::format("UPDATE {} SET is_deleted = 0, length = ?, "
                                 "item_checksum = ifnull(?, item_checksum), version_ids = ifnull(?, version_ids) "
                                 "WHERE filename = ? "
                                 "AND relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?)",
                                 table),
                     item.fileSize, item.checksum, item.versionIds, lastPathComponent(relativePath),
                     stringByDeletingLastPathComponent(relativePath)));
    return {};
  });
}

Result<UnknownUnpackedBlobs> countOfUnpackedBlobsWithNullColumnsWithTotalSize(Connection& db) {
  auto row = TRY(db.query("SELECT COUNT(*), SUM(length) FROM unpacked_blobs "
                          "WHERE stretch_encryption_key IS NULL OR compression_type IS NULL"));
  TRY(row.next());
  return UnknownUnpackedBlobs{.count = row.unsignedInteger(0), .totalSize = row.unsignedInteger(1)};
}

Result<> markUnreferencedUnpackedBlobsAsUnknown(Connection& db) {
  const auto marked = TRY(db.execute("UPDATE unpacked_blobs SET unknown = 1 "
                                     "WHERE stretch_encryption_key IS NULL OR compression_type IS NULL"));
  LOG_INFO("marked {} unpacked blob(s) as unknown", marked);
  return {};
}

Result<> markUnreferencedPackFilesAsUnknown(Connection& db) {
  const auto marked = TRY(db.execute("UPDATE pack_files SET unknown = 1 "
                                     "WHERE NOT EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pack_files.id) "
                                     "AND NOT EXISTS (SELECT 1 FROM trees WHERE pack_file_id = pack_files.id)"));
  LOG_INFO("marked {} pack file(s) as unknown", marked);
  return {};
}

Result<> markExplainedPackFilesAsKnown(Connection& db) {
  TRY(db.execute("UPDATE pack_files SET unknown = 0 WHERE unknown = 1 "
                 "AND (EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pack_files.id) "
                 "OR EXISTS (SELECT 1 FROM trees WHERE pack_file_id = pack_files.id))"));
  return {};
}

Result<std::vector<std::string>> selectUnpackedBlobsWithNullColumns(Connection& db) {
  return paths(
      db.query("SELECT rd.path, ub.filename FROM unpacked_blobs ub, relative_dirs rd WHERE ub.relative_dir_id = rd.id "
               "AND (ub.stretch_encryption_key IS NULL OR ub.compression_type IS NULL) ORDER BY rd.path, ub.filename"));
}

Result<std::vector<std::string>> selectPackFilesWithNullColumns(Connection& db) {
  return paths(
      db.query("SELECT rd.path, pf.filename FROM pack_files pf, relative_dirs rd WHERE pf.relative_dir_id = rd.id "
               "AND NOT EXISTS (SELECT 1 FROM packed_blobs WHERE pack_file_id = pf.id) "
               "AND NOT EXISTS (SELECT 1 FROM trees WHERE pack_file_id = pf.id)"));
}

Result<> deleteUnpackedBlobsWithNullColumns(Connection& db) {
  TRY(db.execute("DELETE FROM unpacked_blobs WHERE stretch_encryption_key IS NULL AND compression_type IS NULL"));
  return {};
}

}  // namespace kiv
