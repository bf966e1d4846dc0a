#include "backupset/index/TreeIndex.h"

#include <fmt/format.h>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Names.h"
#include "backupset/index/Schema.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

// Looks up what nodes refer to.
class ReferenceFinder {
 public:
  ReferenceFinder(Connection& db, std::string_view storageClass) : db_(db), storageClass_(storageClass) {}

  Result<> add(const std::string& name, const Node& node) {
    const auto nameDbId = TRY(selectOrInsertDbIdForName(db_, name));
    if (node.isTree()) {
      const auto treeDbId = selectDbIdForNewestTreeWithBlobLoc(db_, *node.treeBlobLoc);
      if (!treeDbId) return missing(treeDbId.error(), *node.treeBlobLoc, "child directory '{}'", name);
      references_.trees.push_back({nameDbId, *treeDbId});
    } else {
      for (size_t i = 0; i < node.dataBlobLocs.size(); ++i)
        TRY(addBlob(nameDbId, i, node.dataBlobLocs[i], "data blob {1} of node '{0}'", name));
    }
    if (node.aclBlobLoc) {
      const auto aclDbId = TRY(selectOrInsertDbIdForName(db_, name + "/acl"));
      TRY(addBlob(aclDbId, 0, *node.aclBlobLoc, "ACL blob '{}'", name));
    }
    if (!node.xattrsBlobLocs.empty()) {
      const auto xattrsDbId = TRY(selectOrInsertDbIdForName(db_, name + "/xattrs"));
      for (size_t i = 0; i < node.xattrsBlobLocs.size(); ++i)
        TRY(addBlob(xattrsDbId, i, node.xattrsBlobLocs[i], "xattrs blob {1} '{0}'", name));
    }
    return {};
  }

  References take() { return std::move(references_); }

 private:
  Result<> addBlob(int64_t nameDbId, uint64_t index, const BlobLoc& blobLoc, std::string_view what,
                   const std::string& name) {
    const auto dbId = blobLoc.isPacked ? selectDbIdForNewestPackedBlobLoc(db_, blobLoc)
                                       : selectDbIdForReferencedUnpackedBlobLoc(db_, blobLoc, storageClass_);
    if (!dbId)
      return missing(dbId.error(), blobLoc, (blobLoc.isPacked ? "packed " : "unpacked ") + std::string(what), name,
                     index);
    (blobLoc.isPacked ? references_.packedBlobs : references_.unpackedBlobs).push_back({nameDbId, index, *dbId});
    return {};
  }

  // Says which reference leads nowhere. A failure of the database stays what it is: a damaged file must be recognised.
  static std::unexpected<Error> missing(const Error& error, const BlobLoc& blobLoc, std::string_view what,
                                        const std::string& name, uint64_t index = 0) {
    if (!error.isNotFound()) return fail(error);
    return fail(kBackupSetDBErrorDomain, BackupSetDB::kUnknownObject,
                fmt::format("ID for {} ({}): {}", fmt::format(fmt::runtime(what), name, index), blobLoc.description(),
                            error.description()));
  }

  Connection& db_;
  const std::string_view storageClass_;
  References references_;
};

Result<> insertBlobReferences(Connection& db, std::string_view sql, int64_t referringDbId,
                              const std::vector<References::ToBlob>& blobs) {
  for (const auto& blob : blobs) TRY(db.execute(sql, referringDbId, blob.nameDbId, blob.index, blob.blobDbId));
  return {};
}

}  // namespace

Result<int64_t> selectDbIdForNewestTreeWithBlobLoc(Connection& db, const BlobLoc& blobLoc, DBLStats* stats) {
  return DBLStats::measure(stats, DBLStats::kTreeLookup, [&]() -> Result<int64_t> {
    auto row = TRY(
        db.query("SELECT t.id FROM pack_files pf, trees t, relative_dirs rd WHERE pf.id = t.pack_file_id "
                 "AND t.blob_identifier = ? AND t.offset = ? AND t.length = ? AND pf.relative_dir_id = rd.id "
                 "AND rd.path = ? AND pf.filename = ? ORDER BY t.id DESC LIMIT 1",
                 blobLoc.blobIdentifier, blobLoc.offset, blobLoc.length,
                 stringByDeletingLastPathComponent(*blobLoc.relativePath), lastPathComponent(*blobLoc.relativePath)));
    if (TRY(row.next())) return row.integer(0);
    return fail(kBackupSetDBErrorDomain, -2, fmt::format("tree {} not found in database", blobLoc.description()));
  });
}

Result<std::optional<BlobLoc>> BackupSetDB::blobLocForNewestValidTreeWithBlobIdentifier(
    const std::string& blobIdentifier) {
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<BlobLoc>> {
    auto row = TRY(db.query("SELECT pfrd.path, pf.filename, t.offset, t.length, pf.is_large_pack "
                            "FROM pack_files pf, relative_dirs pfrd, trees t WHERE pf.id = t.pack_file_id "
                            "AND pf.relative_dir_id = pfrd.id AND t.blob_identifier = ? AND t.valid = 1 "
                            "ORDER BY pf.id DESC LIMIT 1",
                            blobIdentifier));
    if (!TRY(row.next())) return std::nullopt;
    return BlobLoc{.blobIdentifier = blobIdentifier,
                   .isPacked = true,
                   .isLargePack = row.integer(4) != 0,
                   .relativePath = stringByAppendingPathComponent(row.textView(0), row.textView(1)),
                   .offset = row.unsignedInteger(2),
                   .length = row.unsignedInteger(3)};
  });
}

Result<> BackupSetDB::setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc) {
  return inTransaction([&](Connection& db) -> Result<> {
    // The loader and the writer may each have a row for the same place. What is stored there is good or bad for both.
    const auto packFileDbId = TRY(selectDbIdForPackFileWithRelativePath(db, *blobLoc.relativePath));
    const auto changed =
        TRY(db.execute("UPDATE trees SET valid = ? WHERE pack_file_id = ? AND blob_identifier = ? AND offset = ? "
                       "AND length = ?",
                       valid, packFileDbId, blobLoc.blobIdentifier, blobLoc.offset, blobLoc.length));
    if (!changed)
      return fail(kBackupSetDBErrorDomain, -2, fmt::format("tree {} not found in database", blobLoc.description()));
    return {};
  });
}

Result<References> referencesOfTree(Connection& db, const Tree& tree, std::string_view storageClass) {
  ReferenceFinder finder(db, storageClass);
  for (const auto& child : tree.children()) TRY(finder.add(child.name, *child.node));
  return finder.take();
}

Result<References> referencesOfBackupRecord(Connection& db, const BackupRecord& record,
                                            const BlobLoc* kiv5TreeBlobLoc) {
  if (record.node) {
    ReferenceFinder finder(db, record.storageClass);
    TRY(finder.add(".", *record.node));
    return finder.take();
  }
  if (record.kiv5TreeBlobKey.is_null())
    return fail(kBackupSetDBErrorDomain, -1, "BackupRecord doesn't have a Node or an Kiv5TreeBlobKey");
  if (!kiv5TreeBlobLoc) return fail(kBackupSetDBErrorDomain, -1, "missing Kiv 5 tree BlobLoc parameter");
  return References{.trees = {{0, TRY(selectDbIdForNewestTreeWithBlobLoc(db, *kiv5TreeBlobLoc))}}};
}

Result<int64_t> insertTreeWithBlobLoc(Connection& db, const BlobLoc& blobLoc, int64_t packFileDbId,
                                      std::string_view backupFolderUUID, const References& references) {
  const auto inserted =
      TRY(db.execute("INSERT INTO trees(pack_file_id, blob_identifier, offset, length, backup_folder_uuid) "
                     "VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING",
                     packFileDbId, blobLoc.blobIdentifier, blobLoc.offset, blobLoc.length, backupFolderUUID));
  if (!inserted) return selectDbIdForNewestTreeWithBlobLoc(db, blobLoc);
  const auto dbId = db.lastInsertRowId();
  for (const auto& tree : references.trees)
    TRY(db.execute("INSERT INTO tree_tree_refs(referring_tree_id, name_id, referred_to_tree_id) VALUES (?, ?, ?)", dbId,
                   tree.nameDbId, tree.treeDbId));
  TRY(insertBlobReferences(db,
                           "INSERT INTO tree_unpacked_blob_refs (referring_tree_id, name_id, blob_index, "
                           "referred_to_unpacked_blob_id) VALUES (?, ?, ?, ?)",
                           dbId, references.unpackedBlobs));
  TRY(insertBlobReferences(db,
                           "INSERT INTO tree_packed_blob_refs (referring_tree_id, name_id, blob_index, "
                           "referred_to_packed_blob_id) VALUES (?, ?, ?, ?)",
                           dbId, references.packedBlobs));
  return dbId;
}

Result<int64_t> insertBackupRecord(Connection& db, const BackupRecord& record,
                                   const std::optional<std::string>& itemChecksum, const References& references) {
  std::optional<uint64_t> containedFilesCount, itemSize;
  if (record.node) {
    containedFilesCount = record.node->containedFilesCount;
    itemSize = record.node->itemSize;
  }
  TRY(db.execute("INSERT INTO backup_records(backup_folder_uuid, relative_path, date_created, is_complete, "
                 "item_checksum, contained_files_count, item_size) VALUES (?, ?, ?, ?, ?, ?, ?)",
                 record.backupFolderUUID, record.relativePath(),
                 static_cast<double>(wholeSecondsSince1970(record.creationDate.value_or(Date()))), record.isComplete,
                 itemChecksum, containedFilesCount, itemSize));
  const auto dbId = db.lastInsertRowId();
  for (const auto& tree : references.trees)
    TRY(db.execute("INSERT INTO backup_record_tree_refs(backup_record_id, referred_to_tree_id) VALUES (?, ?)", dbId,
                   tree.treeDbId));
  TRY(insertBlobReferences(db,
                           "INSERT INTO backup_record_unpacked_blob_refs (backup_record_id, name_id, blob_index, "
                           "referred_to_unpacked_blob_id) VALUES (?, ?, ?, ?)",
                           dbId, references.unpackedBlobs));
  TRY(insertBlobReferences(db,
                           "INSERT INTO backup_record_packed_blob_refs (backup_record_id, name_id, blob_index, "
                           "referred_to_packed_blob_id) VALUES (?, ?, ?, ?)",
                           dbId, references.packedBlobs));
  return dbId;
}

Result<> BackupSetDB::insertTree(const Tree& tree, const BlobLoc& blobLoc, int64_t packFileDbId,
                                 const std::string& storageClass) {
  if (blobLoc.blobIdentifier.empty())
    return fail(kBackupSetDBErrorDomain, kUnknownObject, "missing blob identifier for tree");
  // A tree that is refused undoes neither the blobs written with it nor the names it brought.
  const auto inserted = TRY(inTransaction([&](Connection& db) -> Result<Result<int64_t>> {
    const auto references = referencesOfTree(db, tree, storageClass);
    if (!references) return Result<int64_t>(fail(references.error()));
    return db.savepoint(
        [&] { return insertTreeWithBlobLoc(db, blobLoc, packFileDbId, kUnusedFolderUUID, *references); });
  }));
  if (inserted) return {};
  LOG_ERROR("failed to insert tree {}: {}", blobLoc.blobIdentifier, inserted.error());
  return fail(inserted.error());
}

static Result<int64_t> recordDbId(Connection& db, const std::string& relativePath) {
  auto row = TRY(db.query("SELECT id FROM backup_records WHERE relative_path = ?", relativePath));
  if (TRY(row.next())) return row.integer(0);
  return fail(kBackupSetDBErrorDomain, -2, fmt::format("backup record {} not found in database", relativePath));
}

Result<int64_t> BackupSetDB::dbIdForBackupRecordWithRelativePath(const std::string& relativePath) {
  return inDatabase([&](Connection& db) { return recordDbId(db, relativePath); });
}

Result<> BackupSetDB::insertBackupRecord(const BackupRecord& record, const std::optional<std::string>& itemChecksum,
                                         const BlobLoc* kiv5TreeBlobLoc) {
  const auto relativePath = record.relativePath();
  const auto inserted = inTransaction(
      [&](Connection& db) -> Result<> {
        const auto existing = recordDbId(db, relativePath);
        if (existing) {
          LOG_WARN("backup record already inserted: {}", relativePath);
          return {};
        }
        if (!existing.error().isNotFound()) return fail(existing.error());
        const auto references = TRY(referencesOfBackupRecord(db, record, kiv5TreeBlobLoc));
        TRY(kiv::insertBackupRecord(db, record, itemChecksum, references));
        return {};
      },
      Durability::full);
  if (!inserted) LOG_ERROR("failed to insert backup record {}: {}", relativePath, inserted.error());
  return inserted;
}

}  // namespace kiv
