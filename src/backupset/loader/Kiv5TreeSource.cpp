#include "backupset/loader/Kiv5TreeSource.h"

#include "backupset/earlier/Kiv5Records.h"
#include "backupset/index/BlobIndex.h"
#include "backupset/loader/NodeLoader.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

// Enters one directory: its tree, and what its files refer to. Its subdirectories follow.
class Kiv5TreeLoader final : public DBLWorkItem {
 public:
  Kiv5TreeLoader(std::shared_ptr<const Kiv5TreeSource::Folder> folder, std::string name, BlobKey key)
      : folder_(std::move(folder)), name_(std::move(name)), key_(std::move(key)) {}

  Result<> process(Context& context) override;

 private:
  Result<> addBlobs(std::span<const BlobKey> keys, const std::string& name, Context& context) const;
  Result<> addExtras(const Kiv5Attributes& attributes, const std::string& name, Context& context) const;
  Result<int64_t> standaloneBlobDbId(const BlobKey& key, Context& context) const;
  Result<> enterArchive(const BlobLoc& blobLoc, Context& context) const;

  const std::shared_ptr<const Kiv5TreeSource::Folder> folder_;
  const std::string name_;
  const BlobKey key_;
};

Result<> Kiv5TreeLoader::process(Context& context) {
  const auto blobLoc = folder_->repo->treeBlobLoc(key_);
  if (!blobLoc) {
    if (!blobLoc.error().isNotFound() || !folder_->indexesAreNew) return fail(blobLoc.error());
    if (folder_->packError) return fail(*folder_->packError);
    // The pack of this tree is lost, or away. All else in the record can still be restored.
    LOG_WARN("{}: tree {} is missing", context.saver.pathOfChild(name_), key_.sha1);
    context.saver.addAbsentTree(folder_->repo->treePacksDirectory() + "/?");
    return context.saver.didFinishNode(context);
  }
  const auto known = selectDbIdForNewestTreeWithBlobLoc(context.db, *blobLoc, &context.stats);
  if (known) return context.saver.didFinishNode(name_, *known, context);
  if (!known.error().isNotFound()) return fail(known.error());

  const auto start = DBLStats::start();
  const auto object = TRY(context.blobLocReader.readBlob(*blobLoc, context.buffers, nullptr, context.opDelegate));
  const Kiv5Tree tree = TRY(readKiv5Tree(object));
  context.stats.recordBucket(DBLStats::kTreeRead, start);

  TRY(context.saver.beginTree(name_, *blobLoc, tree.nodes.size()));
  TRY(addExtras(tree, name_, context));
  for (const auto& [name, node] : tree.nodes) {
    if (node.isTree) {
      if (node.dataBlobKeys.empty())
        return fail(LegacyTreeSource::errorDomain, -1, context.saver.pathOfChild(name) + " has no tree");
      context.workItems.push_back(std::make_unique<Kiv5TreeLoader>(folder_, name, node.dataBlobKeys.front()));
      continue;
    }
    TRY(shouldContinue(context.opDelegate));
    TRY(addExtras(node, name, context));
    TRY(addBlobs(node.dataBlobKeys, name, context));
    TRY(context.saver.didFinishNode(context));
  }
  return context.saver.didFinishNode(context);
}

Result<> Kiv5TreeLoader::addExtras(const Kiv5Attributes& attributes, const std::string& name, Context& context) const {
  if (attributes.aclBlobKey) TRY(addBlobs({&*attributes.aclBlobKey, 1}, name + "/acl", context));
  if (attributes.xattrsBlobKey) TRY(addBlobs({&*attributes.xattrsBlobKey, 1}, name + "/xattrs", context));
  return {};
}

Result<> Kiv5TreeLoader::addBlobs(std::span<const BlobKey> keys, const std::string& name, Context& context) const {
  if (keys.empty()) return {};
  const auto nameDbId = TRY(context.rowIds.selectOrInsertDbIdForName(context.db, name));
  for (size_t i = 0; i < keys.size(); ++i) {
    const auto blobLoc = TRY(folder_->repo->packedBlobLoc(keys[i]));
    if (blobLoc) TRY(enterArchive(*blobLoc, context));
    const auto dbId = blobLoc ? dbIdForBlobLoc(*blobLoc, context) : standaloneBlobDbId(keys[i], context);
    if (!dbId && dbId.error().isNotFound() && folder_->packError) return fail(*folder_->packError);
    if (!dbId && dbId.error().isNotFound())
      return fail(dbId.error().errorWithModifiedDescription(
          fmt::format("{}: object not found: {}", context.saver.pathOfChild(name),
                      blobLoc ? blobLoc->description() : keys[i].description())));
    if (!dbId) return fail(dbId.error());
    if (blobLoc && blobLoc->isPacked)
      context.saver.addPackedBlobDbId(*dbId, nameDbId, i);
    else
      context.saver.addUnpackedBlobDbId(*dbId, nameDbId, i);
  }
  return {};
}

// Packs in a vault can't be listed, so they are entered when a blob names them.
Result<> Kiv5TreeLoader::enterArchive(const BlobLoc& blobLoc, Context& context) const {
  if (!blobLoc.isPacked || !isInVault(blobLoc)) return {};
  const std::string& path = *blobLoc.relativePath;
  const auto known = context.rowIds.dbIdForPackFileWithRelativePath(context.db, path);
  if (known) return {};
  if (!known.error().isNotFound()) return fail(known.error());
  const auto size = TRY(folder_->repo->sizeOfGlacierPackWithArchiveId(path.substr(path.rfind(':') + 1)));
  TRY(insertCommittedPackFileWithRelativePath(context.db, path, blobLoc.isLargePack, std::string(kVaultStorageClass),
                                              size, {}, {}, {}));
  return {};
}

// The blob was found in a listing, which doesn't tell how it is encrypted and compressed. Its key does.
Result<int64_t> Kiv5TreeLoader::standaloneBlobDbId(const BlobKey& key, Context& context) const {
  // A location may have a storage class of its own for large files, but those of earlier years have the usual one.
  std::vector<std::string> storageClasses{context.saver.backupRecord().storageClass, "STANDARD"};
  if (key.storageType == BlobKey::kS3Glacier) storageClasses.insert(storageClasses.begin(), "GLACIER");
  auto found = selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(context.db, key.sha1, storageClasses[0]);
  for (size_t i = 1; i < storageClasses.size() && !found && found.error().isNotFound(); ++i)
    found = selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(context.db, key.sha1, storageClasses[i]);
  if (!found) return fail(found.error());
  if (!found->blobLoc)
    TRY(context.db.execute("UPDATE unpacked_blobs SET stretch_encryption_key = ?, compression_type = ?, unknown = 0 "
                           "WHERE id = ?",
                           key.stretchEncryptionKey, key.compressionType, found->dbId));
  return found->dbId;
}

}  // namespace

Result<std::unique_ptr<DBLWorkItem>> Kiv5TreeSource::rootWorkItem(const BackupRecord& record,
                                                                  const std::function<void(uint64_t count)>& didProcess,
                                                                  OpDelegate* opDelegate) {
  auto& folder = folders_[record.backupFolderUUID];
  if (!folder) {
    auto bucket = TRY(Kiv5Bucket::read(slfs_, record.backupPlanUUID, record.backupFolderUUID, keySet_, opDelegate));
    const bool anew = foldersToLookAgain_.contains(record.backupFolderUUID);
    const auto cached =
        TRY(indexes_.cacheIndexes(location_, bucket, Kiv5CacheJob::opened(keySet_), opDelegate, didProcess, anew));
    didProcess(cached.processed);
    for (const Error& error : cached.packErrors) LOG_ERROR("a pack of version 5 can't be indexed: {}", error);
    auto repo = TRY(Kiv5Repo::open(slfs_, std::move(bucket), keySet_));
    folder = std::make_shared<const Folder>(
        std::move(repo), cached.packErrors.empty() ? std::nullopt : std::optional(cached.packErrors.front()), anew);
  }
  return std::make_unique<Kiv5TreeLoader>(folder, "", BlobKey::fromJSON(record.kiv5TreeBlobKey));
}

bool Kiv5TreeSource::canLookAgain(const BackupRecord& record) {
  const auto folder = folders_.find(record.backupFolderUUID);
  if (folder == folders_.end() || !folder->second || folder->second->indexesAreNew) return false;
  foldersToLookAgain_.insert(folder->first);
  folders_.erase(folder);
  return true;
}

}  // namespace kiv
