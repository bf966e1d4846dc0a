/*
 * Lets a restore read a Kiv 5 repo through nodes and trees of today's form. open() makes the root
 * node, directory() converts one tree at a time, and both may take places that are only likely.
 * locate() settles such a place when the blob itself is needed.
 */
#include "kivagent/restore/Kiv5RestoreSource.h"

#include "backupset/earlier/Kiv5Conversion.h"

namespace kiv {

// The base class is initialized before repo_, so the bucket is still read from the parameter
// before it is moved away.
Kiv5RestoreSource::Kiv5RestoreSource(const StorageLocationFS& slfs, const Decryptor& decryptor,
                                     std::unique_ptr<Kiv5Repo> repo)
    : RestoreSource(
          slfs, repo->bucket().computerUUID, &decryptor, repo->bucket().storageType == BlobKey::kGlacier,
          repo->bucket().storageType == BlobKey::kGlacier || repo->bucket().storageType == BlobKey::kS3Glacier),
      repo_(std::move(repo)) {}

Result<std::unique_ptr<RestoreSource>> Kiv5RestoreSource::open(const StorageLocationFS& slfs, Kiv5Bucket bucket,
                                                               KeySet keySet, const Decryptor& decryptor,
                                                               const BlobKey& rootTree, OpDelegate* opDelegate) {
  auto opened = TRY(Kiv5Repo::open(slfs, std::move(bucket), std::move(keySet)));
  std::unique_ptr<Kiv5RestoreSource> source(new Kiv5RestoreSource(slfs, decryptor, std::move(opened)));
  Kiv5Repo& repo = *source->repo_;
  BufferSet buffers("root tree");
  const Kiv5Tree tree = TRY(repo.treeWithBlobKey(rootTree, buffers, opDelegate));
  Node root;
  // A tree that stands for a single file gives a root that is the file itself; any other root just
  // points to its tree.
  if (const Kiv5Node* const file = singleFileOfKiv5Tree(tree))
    root = TRY(nodeFromKiv5File(*file, [&](const BlobKey& key) { return repo.likelyBlobLoc(key); }));
  else
    root.treeBlobLoc = TRY(repo.treeBlobLoc(rootTree));
  source->root_ = std::make_shared<const Node>(std::move(root));
  return source;
}

Result<RestoreSource::Directory> Kiv5RestoreSource::directory(const BlobLoc& treeBlobLoc, BufferSet& buffers,
                                                              OpDelegate* opDelegate) {
  const Kiv5Tree read = TRY(repo_->treeWithBlobKey(blobKeyOfKiv5BlobLoc(treeBlobLoc), buffers, opDelegate));
  Tree tree = TRY(treeFromKiv5Tree(read, *repo_));
  const auto locate = [&](const BlobKey& key) { return repo_->likelyBlobLoc(key); };
  // Needs the converted tree, so it must be made before tree is moved into the result.
  auto node = std::make_shared<const Node>(TRY(nodeFromKiv5Directory(read, treeBlobLoc, tree, locate)));
  return Directory{std::move(tree), std::move(node)};
}

Result<BlobLoc> Kiv5RestoreSource::locate(const BlobLoc& blobLoc, OpDelegate* opDelegate) {
  // A place that is packed, has a length or lies in a Glacier archive is returned as it is. An
  // unpacked one of length 0 is looked up by its key.
  const bool isExact = blobLoc.isPacked || blobLoc.length > 0 || blobLoc.relativePath->starts_with("glacier:");
  if (isExact) return blobLoc;
  return repo_->blobLoc(blobKeyOfKiv5BlobLoc(blobLoc), opDelegate);
}

}  // namespace kiv
