#include "backupset/index/NeededFiles.h"

namespace kiv {

constexpr size_t kTreesPerStep = 1000;

Result<> NeededFiles::see(Connection& db, Result<Statement> references, std::vector<File>& files) {
  auto row = TRY(std::move(references));
  while (TRY(row.next())) {
    const auto kind = static_cast<Kind>(row.integer(0));
    const int64_t dbId = row.integer(1);
    if (!seen_[kind].insert(dbId).second) continue;
    if (kind == kTree) {
      treesToWalk_.push_back(dbId);
      continue;
    }
    auto file = TRY(db.query(kind == kPackFile ? "SELECT storage_class, length FROM pack_files "
                                                 "WHERE id = ? AND (locked_until IS NULL OR locked_until < ?)"
                                               : "SELECT storage_class, length FROM unpacked_blobs "
                                                 "WHERE id = ? AND (locked_until IS NULL OR locked_until < ?)",
                             dbId, now()));
    if (TRY(file.next())) files.push_back({.storageClass = file.text(0), .length = file.unsignedInteger(1)});
  }
  return {};
}

Result<std::vector<NeededFiles::File>> NeededFiles::firstNeededBy(const std::string& recordRelativePath,
                                                                  OpDelegate* opDelegate) {
  std::vector<File> files;
  const int64_t recordDbId = TRY(index_.dbIdForBackupRecordWithRelativePath(recordRelativePath));
  TRY(index_.inDatabase([&](Connection& db) {
    return see(db,
               db.query("SELECT 0, pb.pack_file_id FROM backup_record_packed_blob_refs refs "
                        "CROSS JOIN packed_blobs pb ON pb.id = refs.referred_to_packed_blob_id "
                        "WHERE refs.backup_record_id = ?1 "
                        "UNION ALL SELECT 1, referred_to_unpacked_blob_id FROM backup_record_unpacked_blob_refs "
                        "WHERE backup_record_id = ?1 "
                        "UNION ALL SELECT 2, referred_to_tree_id FROM backup_record_tree_refs "
                        "WHERE backup_record_id = ?1",
                        recordDbId),
               files);
  }));
  while (!treesToWalk_.empty()) {
    TRY(shouldContinue(opDelegate));
    TRY(index_.inDatabase([&](Connection& db) -> Result<> {
      for (size_t i = 0; i < kTreesPerStep && !treesToWalk_.empty(); ++i) {
        const int64_t treeDbId = treesToWalk_.back();
        treesToWalk_.pop_back();
        TRY(see(db,
                db.query("SELECT 0, pack_file_id FROM trees WHERE id = ?1 "
                         "UNION ALL SELECT 0, pb.pack_file_id FROM tree_packed_blob_refs refs "
                         "CROSS JOIN packed_blobs pb ON pb.id = refs.referred_to_packed_blob_id "
                         "WHERE refs.referring_tree_id = ?1 "
                         "UNION ALL SELECT 1, referred_to_unpacked_blob_id FROM tree_unpacked_blob_refs "
                         "WHERE referring_tree_id = ?1 "
                         "UNION ALL SELECT 2, referred_to_tree_id FROM tree_tree_refs WHERE referring_tree_id = ?1",
                         treeDbId),
                files));
      }
      return {};
    }));
  }
  return files;
}

}  // namespace kiv
