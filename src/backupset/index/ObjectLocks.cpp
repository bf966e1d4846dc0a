#include "backupset/index/ObjectLocks.h"

#include <fmt/format.h>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Names.h"
#include "backupset/index/Schema.h"
#include "core/base/Text.h"

namespace kiv {

namespace {

Result<std::vector<int64_t>> dbIds(Result<Statement> query) {
  return allRows(std::move(query), [](const Statement& row) { return row.integer(0); });
}

}  // namespace

Result<std::vector<std::string>> packFileRelativePathsForBackupRecordPackedBlobsWithLockedUntilBefore(
    Connection& db, Date lockedUntilBefore, int64_t backupRecordDbId) {
  return paths(db.query("SELECT DISTINCT rd.path, pf.filename "
                        "FROM backup_record_packed_blob_refs brpbr, packed_blobs pb, pack_files pf, relative_dirs rd "
                        "WHERE brpbr.referred_to_packed_blob_id = pb.id AND pb.pack_file_id = pf.id "
                        "AND pf.relative_dir_id = rd.id AND brpbr.backup_record_id = ? "
                        "AND (pf.locked_until IS NULL OR pf.locked_until < ?)",
                        backupRecordDbId, lockedUntilBefore));
}

Result<std::vector<std::string>> relativePathsForBackupRecordUnpackedBlobsWithLockedUntilBefore(
    Connection& db, Date lockedUntilBefore, int64_t backupRecordDbId) {
  return paths(db.query("SELECT DISTINCT rd.path, ub.filename "
                        "FROM backup_record_unpacked_blob_refs brubr, unpacked_blobs ub, relative_dirs rd "
                        "WHERE brubr.referred_to_unpacked_blob_id = ub.id AND ub.relative_dir_id = rd.id "
                        "AND brubr.backup_record_id = ? AND (ub.locked_until IS NULL OR ub.locked_until < ?)",
                        backupRecordDbId, lockedUntilBefore));
}

Result<std::vector<std::string>> packFileRelativePathsForPackedBlobsForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                                    Date lockedUntilBefore) {
  return paths(db.query("SELECT DISTINCT rd.path, pf.filename "
                        "FROM tree_packed_blob_refs tpbr, packed_blobs pb, pack_files pf, relative_dirs rd "
                        "WHERE tpbr.referring_tree_id = ? AND tpbr.referred_to_packed_blob_id = pb.id "
                        "AND pb.pack_file_id = pf.id AND pf.relative_dir_id = rd.id "
                        "AND (pf.locked_until IS NULL OR pf.locked_until < ?)",
                        treeDbId, lockedUntilBefore));
}

Result<std::vector<std::string>> relativePathsForUnpackedBlobsForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                              Date lockedUntilBefore) {
  return paths(db.query("SELECT DISTINCT rd.path, ub.filename "
                        "FROM tree_unpacked_blob_refs tubr, unpacked_blobs ub, relative_dirs rd "
                        "WHERE tubr.referring_tree_id = ? AND tubr.referred_to_unpacked_blob_id = ub.id "
                        "AND ub.relative_dir_id = rd.id AND (ub.locked_until IS NULL OR ub.locked_until < ?)",
                        treeDbId, lockedUntilBefore));
}

Result<std::optional<std::string>> packFileRelativePathForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                       Date lockedUntilBefore) {
  auto packFile = TRY(paths(db.query("SELECT rd.path, pf.filename FROM trees t, pack_files pf, relative_dirs rd "
                                     "WHERE t.id = ? AND t.pack_file_id = pf.id AND pf.relative_dir_id = rd.id "
                                     "AND (pf.locked_until IS NULL OR pf.locked_until < ?)",
                                     treeDbId, lockedUntilBefore)));
  if (packFile.empty()) return std::nullopt;
  return std::move(packFile.front());
}

Result<std::vector<int64_t>> dbIdsForBackupRecordTreesWithBackupRecordDbId(Connection& db, int64_t backupRecordDbId) {
  return dbIds(
      db.query("SELECT referred_to_tree_id FROM backup_record_tree_refs WHERE backup_record_id = ?", backupRecordDbId));
}

Result<std::vector<int64_t>> referredToTreeDbIdsForTreeDbId(Connection& db, int64_t treeDbId) {
  return dbIds(
      db.query("SELECT DISTINCT referred_to_tree_id FROM tree_tree_refs WHERE referring_tree_id = ?", treeDbId));
}

Result<> updateLockedUntilForPackFileWithRelativePath(Connection& db, const std::string& relativePath, Date date) {
  const auto dbId = TRY(selectDbIdForPackFileWithRelativePath(db, relativePath));
  TRY(db.execute("UPDATE pack_files SET locked_until = ? WHERE id = ?", date, dbId));
  return {};
}

Result<> updateLockedUntilForUnpackedBlobWithRelativePath(Connection& db, const std::string& relativePath, Date date) {
  const auto changed =
      TRY(db.execute("UPDATE unpacked_blobs SET locked_until = ? "
                     "WHERE relative_dir_id = (SELECT id FROM relative_dirs WHERE path = ?) AND filename = ?",
                     date, stringByDeletingLastPathComponent(relativePath), lastPathComponent(relativePath)));
  if (changed) return {};
  return fail(kBackupSetDBErrorDomain, code::kNotFound, fmt::format("unpacked blob {} not found", relativePath));
}

Result<> updateLockedUntilForBlobLoc(Connection& db, const BlobLoc& blobLoc, Date date) {
  return blobLoc.isPacked ? updateLockedUntilForPackFileWithRelativePath(db, *blobLoc.relativePath, date)
                          : updateLockedUntilForUnpackedBlobWithRelativePath(db, *blobLoc.relativePath, date);
}

}  // namespace kiv
