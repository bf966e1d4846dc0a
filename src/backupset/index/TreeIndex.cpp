#include "backupset/index/TreeIndex.h"

#include <fmt/format.h>

#include <algorithm>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Names.h"
#include "backupset/index/Schema.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

// A reference of a node, with the words that error messages have for it.
struct NodeReference {
  WaitingRows::Reference reference;
  const BlobLoc* blobLoc;
  std::string_view what;
  const std::string* nodeName;
  bool isKnown = false;
};

void addReferences(std::vector<NodeReference>& references, const std::string& name, const Node& node) {
  const auto addBlob = [&](std::string_view suffix, uint64_t index, const BlobLoc& blobLoc, std::string_view what) {
    references.push_back(
        {{.name = name + std::string(suffix), .index = index, .isPacked = blobLoc.isPacked}, &blobLoc, what, &name});
  };
  if (node.isTree()) {
    references.push_back(
        {{.name = name, .kind = WaitingRows::kTree}, &*node.treeBlobLoc, "child directory '{}'", &name});
  } else {
    for (size_t i = 0; i < node.dataBlobLocs.size(); ++i)
      addBlob("", i, node.dataBlobLocs[i], "data blob {1} of node '{0}'");
  }
  if (node.aclBlobLoc) addBlob("/acl", 0, *node.aclBlobLoc, "ACL blob '{}'");
  for (size_t i = 0; i < node.xattrsBlobLocs.size(); ++i)
    addBlob("/xattrs", i, node.xattrsBlobLocs[i], "xattrs blob {1} '{0}'");
}

// Gives the row id in the file. The error names a reference that leads nowhere. Failures of the database are handed up
// unchanged: a damaged file must be recognised.
Result<int64_t> referredDbId(Connection& db, const NodeReference& to, std::string_view storageClass) {
  const bool isTree = to.reference.kind == WaitingRows::kTree, isPacked = to.reference.isPacked;
  auto dbId = isTree     ? selectDbIdForNewestTreeWithBlobLoc(db, *to.blobLoc)
              : isPacked ? selectDbIdForNewestPackedBlobLoc(db, *to.blobLoc)
                         : selectDbIdForReferencedUnpackedBlobLoc(db, *to.blobLoc, storageClass);
  if (dbId || !dbId.error().isNotFound()) return dbId;
  return fail(kBackupSetDBErrorDomain, code::kInternalError,
              fmt::format("ID for {}{} ({}): {}",
                          isTree     ? ""
                          : isPacked ? "packed "
                                     : "unpacked ",
                          fmt::format(fmt::runtime(to.what), *to.nodeName, to.reference.index),
                          to.blobLoc->description(), dbId.error().description()));
}

// Standalone blobs are looked up in the record's storage class.
Result<References> referencesOfBackupRecord(Connection& db, const BackupRecord& record,
                                            const BlobLoc* kiv5TreeBlobLoc) {
  References references;
  if (record.node) {
    static const std::string kRoot = ".";
    std::vector<NodeReference> ofNode;
    addReferences(ofNode, kRoot, *record.node);
    for (const auto& to : ofNode) {
      const int64_t dbId = TRY(referredDbId(db, to, record.storageClass));
      TRY(references.add(db, to.reference, dbId));
    }
    return references;
  }
  if (record.kiv5TreeBlobKey.is_null())
    return fail(kBackupSetDBErrorDomain, -1, "BackupRecord doesn't have a Node or an Kiv5TreeBlobKey");
  if (!kiv5TreeBlobLoc) return fail(kBackupSetDBErrorDomain, -1, "missing Kiv 5 tree BlobLoc parameter");
  references.trees.push_back({0, TRY(selectDbIdForNewestTreeWithBlobLoc(db, *kiv5TreeBlobLoc))});
  return references;
}

// Adds the references from a "tree" or a "backup_record", except those to trees that have rows.
Result<> insertReferences(Connection& db, std::string_view from, int64_t fromDbId, const References& references) {
  for (const auto& [kind, blobs] :
       {std::pair("packed", &references.packedBlobs), std::pair("unpacked", &references.unpackedBlobs)}) {
    const auto sql = fmt::format("INSERT INTO {}_{}_blob_refs VALUES (?, ?, ?, ?)", from, kind);
    for (const auto& blob : *blobs) TRY(db.execute(sql, fromDbId, blob.nameDbId, blob.index, blob.blobDbId));
  }
  for (const std::string& path : references.packsOfAbsentTrees)
    TRY(db.execute(fmt::format("INSERT INTO absent_trees ({}_id, path) VALUES (?, ?)", from), fromDbId, path));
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
    return fail(kBackupSetDBErrorDomain, code::kNotFound,
                fmt::format("tree {} not found in database", blobLoc.description()));
  });
}

Result<std::optional<BlobLoc>> BackupSetDB::blobLocForNewestValidTreeWithBlobIdentifier(
    const std::string& blobIdentifier) {
  if (isNew(blobIdentifier)) return std::nullopt;
  if (auto waiting = waitingRows_.find(WaitingRows::kTree, blobIdentifier)) return waiting;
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
                   .relativePath = pathOf(row),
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
      return fail(kBackupSetDBErrorDomain, code::kNotFound,
                  fmt::format("tree {} not found in database", blobLoc.description()));
    return {};
  });
}

Result<> References::add(Connection& db, const WaitingRows::Reference& reference, int64_t dbId) {
  const int64_t nameDbId = TRY(selectOrInsertDbIdForName(db, reference.name));
  if (reference.kind == WaitingRows::kTree)
    trees.push_back({nameDbId, dbId});
  else
    (reference.isPacked ? packedBlobs : unpackedBlobs).push_back({nameDbId, reference.index, dbId});
  return {};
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
  TRY(insertReferences(db, "tree", dbId, references));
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
  TRY(insertReferences(db, "backup_record", dbId, references));
  return dbId;
}

Result<BackupSetDB::TreeReferences> BackupSetDB::referencesOfTree(const Tree& tree, const std::string& storageClass) {
  std::vector<NodeReference> found;
  for (const auto& child : tree.children()) addReferences(found, child.name, *child.node);
  // In a first backup all references are resolved without reading the file.
  for (auto& to : found) to.isKnown = to.reference.isPacked && waitingRows_.resolve(to.reference, *to.blobLoc);
  if (!std::ranges::all_of(found, &NodeReference::isKnown))
    TRY(database_->inDatabase([&](Connection& db) -> Result<> {
      for (auto& to : found)
        if (!to.isKnown) to.reference.place = TRY(referredDbId(db, to, storageClass));
      return {};
    }));
  TreeReferences references;
  references.reserve(found.size());
  for (auto& to : found) references.push_back(std::move(to.reference));
  return references;
}

Result<> BackupSetDB::insertTree(const BlobLoc& blobLoc, int64_t packFileDbId, TreeReferences references) {
  if (blobLoc.blobIdentifier.empty())
    return fail(kBackupSetDBErrorDomain, code::kInternalError, "missing blob identifier for tree");
  willAdd(blobLoc.blobIdentifier);
  return waitingRows_.add(WaitingRows::kTree, blobLoc, packFileDbId, std::move(references));
}

static Result<int64_t> recordDbId(Connection& db, const std::string& relativePath) {
  auto row = TRY(db.query("SELECT id FROM backup_records WHERE relative_path = ?", relativePath));
  if (TRY(row.next())) return row.integer(0);
  return fail(kBackupSetDBErrorDomain, code::kNotFound,
              fmt::format("backup record {} not found in database", relativePath));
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

Result<> BackupSetDB::backupRecordWillBeStored(const BackupRecord& record) {
  return inTransaction(
      [&](Connection& db) -> Result<> {
        TRY(deleteBackupRecord(db, record.relativePath()));  // of an earlier attempt
        const auto references = TRY(referencesOfBackupRecord(db, record, nullptr));
        const int64_t dbId = TRY(kiv::insertBackupRecord(db, record, {}, references));
        TRY(db.execute("UPDATE backup_records SET unreadable = ? WHERE id = ?", kRecordIsBeingStored, dbId));
        return {};
      },
      Durability::full);
}

Result<> BackupSetDB::backupRecordIsStored(const std::string& relativePath,
                                           const std::optional<std::string>& itemChecksum) {
  return inTransaction(
      [&](Connection& db) -> Result<> {
        TRY(db.execute("UPDATE backup_records SET unreadable = 0, item_checksum = ? WHERE relative_path = ?",
                       itemChecksum, relativePath));
        return {};
      },
      Durability::full);
}

}  // namespace kiv
