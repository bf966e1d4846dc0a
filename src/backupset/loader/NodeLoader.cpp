#include "backupset/loader/NodeLoader.h"

#include <fmt/format.h>

#include "backupset/index/BlobIndex.h"
#include "backupset/read/DamagedDirectory.h"
#include "core/base/ZoLog.h"
#include "storage/PassingTrouble.h"

namespace kiv {

namespace {

Result<int64_t> packedBlobDbId(const BlobLoc& blobLoc, DBLWorkItem::Context& context) {
  auto known = selectDbIdForNewestValidPackedBlobLoc(context.db, blobLoc, &context.stats);
  if (known || !known.error().isNotFound()) return known;
  auto packFileDbId = context.rowIds.dbIdForNamedPackFileWithRelativePath(context.db, *blobLoc.relativePath);
  if (!packFileDbId && packFileDbId.error().isNotFound() && isInVault(blobLoc))
    packFileDbId = insertCommittedPackFileWithRelativePath(context.db, *blobLoc.relativePath, blobLoc.isLargePack,
                                                           std::string(kVaultStorageClass), 0, {}, {}, {});
  if (!packFileDbId) return packFileDbId;
  // The writer looks for blobs in packs of its folder's storage class. A rule of the bucket may have moved the pack to
  // another one since, and many places know no classes. An archived pack keeps its class: it can't be read at once.
  TRY(context.db.execute("UPDATE pack_files SET storage_class = ?1 WHERE id = ?2 AND storage_class != ?1 "
                         "AND storage_class NOT IN ('GLACIER', 'DEEP_ARCHIVE', 'GLACIER_VAULT')",
                         context.saver.backupRecord().storageClass, *packFileDbId));
  return insertPackedBlobLoc(context.db, blobLoc, *packFileDbId);
}

Result<int64_t> unpackedBlobDbId(const BlobLoc& blobLoc, DBLWorkItem::Context& context) {
  std::string storageClass(kVaultStorageClass);
  if (!isInVault(blobLoc)) {
    auto listed = updateNewestValidUnpackedBlobWithBlobLoc(context.db, blobLoc, &context.stats);
    if (listed || !listed.error().isNotFound() || !context.rowIds.isInDamagedDirectory(*blobLoc.relativePath))
      return listed;
    storageClass = context.saver.backupRecord().storageClass;
  }
  const auto known =
      selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(context.db, blobLoc.blobIdentifier, storageClass);
  if (known) return known->dbId;
  if (!known.error().isNotFound()) return fail(known.error());
  return insertValidUnpackedBlobLoc(context.db, blobLoc, storageClass, {}, {}, {});
}

// Enters a blob whose file is lost, so that all else in its record is known.
Result<int64_t> enterLostBlob(const BlobLoc& blobLoc, DBLWorkItem::Context& context) {
  LOG_WARN("{} is not at the storage location", *blobLoc.relativePath);
  const std::string& storageClass = context.saver.backupRecord().storageClass;
  if (!blobLoc.isPacked) {
    const auto dbId = TRY(insertValidUnpackedBlobLoc(context.db, blobLoc, storageClass, {}, {}, {}));
    TRY(context.db.execute("UPDATE unpacked_blobs SET is_deleted = 1, length = 0 WHERE id = ?", dbId));
    return dbId;
  }
  const auto packFileDbId = TRY(insertCommittedPackFileWithRelativePath(
      context.db, *blobLoc.relativePath, blobLoc.isLargePack, storageClass, 0, {}, {}, {}));
  TRY(context.db.execute("UPDATE pack_files SET is_deleted = 1 WHERE id = ?", packFileDbId));
  return insertPackedBlobLoc(context.db, blobLoc, packFileDbId);
}

}  // namespace

Result<int64_t> dbIdForBlobLoc(const BlobLoc& blobLoc, DBLWorkItem::Context& context) {
  return blobLoc.isPacked ? packedBlobDbId(blobLoc, context) : unpackedBlobDbId(blobLoc, context);
}

Result<> NodeLoader::process(Context& context) {
  const Node& node = *child_->node;
  if (node.aclBlobLoc) TRY(addBlobs({&*node.aclBlobLoc, 1}, "/acl", context));
  TRY(addBlobs(node.xattrsBlobLocs, "/xattrs", context));
  if (node.isTree()) return loadTree(context);
  TRY(addBlobs(node.dataBlobLocs, "", context));
  return context.saver.didFinishNode(context);
}

Result<> NodeLoader::addBlobs(std::span<const BlobLoc> blobLocs, std::string_view suffix, Context& context) {
  if (blobLocs.empty()) return {};
  const auto nameDbId = TRY(context.rowIds.selectOrInsertDbIdForName(context.db, child_->name + std::string(suffix)));
  for (size_t i = 0; i < blobLocs.size(); ++i) {
    const BlobLoc& blobLoc = blobLocs[i];
    auto dbId = dbIdForBlobLoc(blobLoc, context);
    if (!dbId && dbId.error().isNotFound() && context.objectsAreListed) dbId = enterLostBlob(blobLoc, context);
    if (!dbId && dbId.error().isNotFound())
      return fail(dbId.error()
                      .errorWithModifiedDescription(fmt::format("{}{}: object not found: {} ({}:{}-{})",
                                                                context.saver.pathOfChild(child_->name), suffix,
                                                                blobLoc.blobIdentifier, *blobLoc.relativePath,
                                                                blobLoc.offset, blobLoc.offset + blobLoc.length))
                      .with(kBadObject, *blobLoc.relativePath));
    if (!dbId) return fail(dbId.error());
    if (blobLoc.isPacked)
      context.saver.addPackedBlobDbId(*dbId, nameDbId, i);
    else
      context.saver.addUnpackedBlobDbId(*dbId, nameDbId, i);
  }
  return {};
}

Result<> NodeLoader::loadTree(Context& context) {
  const auto& [name, node] = *child_;
  const BlobLoc& blobLoc = *node->treeBlobLoc;
  const auto known = selectDbIdForNewestTreeWithBlobLoc(context.db, blobLoc, &context.stats);
  if (known) return context.saver.didFinishNode(name, *known, context);
  if (!known.error().isNotFound()) return fail(known.error());

  auto read = context.blobLocReader.treeWithBlobLoc(blobLoc, context.buffers, context.opDelegate);
  if (!read) {
    // When the tree's pack wasn't listed either, it is lost, or away. All else in the record can still be restored.
    const auto packFileDbId = context.rowIds.dbIdForPackFileWithRelativePath(context.db, *blobLoc.relativePath);
    const bool isAbsent = (read.error().isNotFound() || isReadErrorOfDisk(read.error())) && !packFileDbId &&
                          packFileDbId.error().isNotFound();
    const bool isDamaged = context.damagedFiles.contains(*blobLoc.relativePath) &&
                           read.error().code() != code::kStopped && !isPassingTrouble(read.error());
    if (isAbsent || isDamaged) {
      context.saver.addAbsentTree(*blobLoc.relativePath);
      return context.saver.didFinishNode(context);
    }
  }
  if (!read) return fail(read.error().with(kBadObject, *blobLoc.relativePath));
  const auto tree = std::make_shared<const Tree>(*std::move(read));

  TRY(context.saver.beginTree(name, blobLoc, tree->children().size()));
  for (const auto& child : tree->children())
    context.workItems.push_back(std::make_unique<NodeLoader>(std::shared_ptr<const Tree::Child>(tree, &child)));
  return context.saver.didFinishNode(context);
}

}  // namespace kiv
