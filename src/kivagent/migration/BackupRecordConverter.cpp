#include "kivagent/migration/BackupRecordConverter.h"

#include "backupset/earlier/Kiv5Conversion.h"
#include "core/base/ZoLog.h"

namespace kiv {

// A directory whose children are being converted.
struct BackupRecordConverter::Directory {
  BlobKey key;
  std::unique_ptr<const Kiv5Tree> tree;  // on the heap, so that `next` stays valid
  std::map<std::string, Kiv5Node>::const_iterator next;
  std::vector<Tree::Child> children;
};

Result<BackupRecord> BackupRecordConverter::convert(BackupRecord record) {
  const auto& [slfs, storageLocation, keySet, index, writer, packIndexes, opDelegate] = environment_;
  const Kiv5Bucket bucket =
      TRY(Kiv5Bucket::read(slfs, record.backupPlanUUID, record.backupFolderUUID, keySet, opDelegate));
  TRY(packIndexes.cacheIndexes(storageLocation, bucket, Kiv5CacheJob::opened(keySet), opDelegate));
  const auto repo = TRY(Kiv5Repo::open(slfs, bucket, keySet));

  converted_ = TRY(Kiv5ImportDB::open(activityUUID_));
  Node node = TRY(rootNode(*repo, BlobKey::fromJSON(record.kiv5TreeBlobKey)));
  record.node = std::make_shared<const Node>(std::move(node));
  record.kiv5TreeBlobKey = nullptr;
  record.nodeTreeVersion = Tree::kCurrentVersion;
  // Asks the storage location, because the index may lack a record that can't be read now.
  do record.creationDate = record.creationDate.value_or(Date()) + std::chrono::seconds(1);
  while (TRY(slfs.itemExistsAtRelativePath(record.relativePath(), opDelegate)));
  LOG_INFO("saving conversion BackupRecord {}", record.relativePath());
  TRY(writer.putBackupRecord(record, uploadOptions()));
  return record;
}

// --- Directories, from below to above ---

Result<Node> BackupRecordConverter::rootNode(Kiv5Repo& repo, const BlobKey& root) {
  const LocateKiv5Blob locate = [&](const BlobKey& key) { return blobLoc(repo, key); };
  std::vector<Directory> open;  // each in the one before
  open.push_back(TRY(readDirectory(repo, root)));
  if (const Kiv5Node* const file = singleFileOfKiv5Tree(*open.front().tree)) return nodeFromKiv5File(*file, locate);

  constexpr size_t kDeepest = 10'000;  // only damage can lead further down
  while (true) {
    Directory& directory = open.back();
    std::optional<Node> node;
    if (directory.next == directory.tree->nodes.end()) {
      node = TRY(finishDirectory(repo, directory));
      open.pop_back();
      if (open.empty()) return *std::move(node);
    } else if (const Kiv5Node& child = directory.next->second; !child.isTree) {
      node = TRY(nodeFromKiv5File(child, locate));
    } else if (child.dataBlobKeys.empty() || open.size() == kDeepest) {
      return fail(errorDomain, -1, fmt::format("directory {} is damaged", directory.next->first));
    } else {
      node = TRY(converted_->nodeForKiv5TreeBlobKey(child.dataBlobKeys.front()));
      if (!node) {
        open.push_back(TRY(readDirectory(repo, child.dataBlobKeys.front())));
        continue;
      }
    }
    Directory& parent = open.back();
    parent.children.push_back({parent.next->first, std::make_shared<const Node>(*std::move(node))});
    ++parent.next;
  }
}

Result<BackupRecordConverter::Directory> BackupRecordConverter::readDirectory(Kiv5Repo& repo, BlobKey key) {
  TRY(shouldContinue(environment_.opDelegate));
  auto tree = std::make_unique<const Kiv5Tree>(TRY(repo.treeWithBlobKey(key, buffers_, environment_.opDelegate)));
  const auto first = tree->nodes.begin();
  return Directory{.key = std::move(key), .tree = std::move(tree), .next = first};
}

Result<Node> BackupRecordConverter::finishDirectory(Kiv5Repo& repo, Directory& directory) {
  const Tree tree(std::move(directory.children));
  BlobLoc treeBlobLoc = TRY(environment_.writer.putTree(tree, repo.bucket().bucketUUID, buffers_, uploadOptions()));
  Node node = TRY(nodeFromKiv5Directory(*directory.tree, std::move(treeBlobLoc), tree,
                                        [&](const BlobKey& key) { return blobLoc(repo, key); }));
  TRY(converted_->insertNode(node, directory.key));
  return node;
}

// Blobs that are files by themselves are known to the index, which saves a question to the storage location for each.
Result<BlobLoc> BackupRecordConverter::blobLoc(Kiv5Repo& repo, const BlobKey& key) {
  BlobLoc loc = TRY(repo.likelyBlobLoc(key));
  if (loc.isPacked || loc.relativePath->starts_with("glacier:")) return loc;
  for (const auto& directory : BackupSetPaths::kObjectDirectories) {
    const auto entry =
        TRY(environment_.index.validUnpackedBlobWithBlobIdentifier(key.sha1, std::string(directory.storageClass)));
    if (!entry) continue;
    loc.relativePath = entry->relativePath;
    loc.length = entry->length;
    return loc;
  }
  return repo.blobLoc(key, environment_.opDelegate);
}

}  // namespace kiv
