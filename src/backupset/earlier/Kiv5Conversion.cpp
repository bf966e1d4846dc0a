/*
 * Translates records of version 5 into nodes and trees without copying any blobs. Files and
 * directories share the conversion of attributes, while a `locate` function turns their blob keys
 * into places. A directory takes two steps: its parent's conversion gives only the place of its
 * tree, and nodeFromKiv5Directory makes the full node once that tree has been read.
 */
#include "backupset/earlier/Kiv5Conversion.h"

namespace kiv {
namespace {

constexpr uint32_t kWindows = 2;  // computerOSType

Node nodeWithAttributes(const Kiv5Attributes& from) {
  Node node;
  // No field names the system, but records from Windows have no inode numbers, so zero tells them
  // apart.
  node.computerOSType = from.st_ino == 0 ? kWindows : Node::kMacOS;
  node.modificationTime = from.mtime;
  node.changeTime = from.ctime;
  node.creationTime = from.createTime;
  node.mac_st_dev = from.st_dev;
  node.mac_st_ino = static_cast<uint64_t>(from.st_ino);
  node.mac_st_mode = static_cast<uint16_t>(from.mode);
  node.mac_st_nlink = static_cast<uint16_t>(from.st_nlink);
  node.mac_st_uid = static_cast<uint32_t>(from.uid);
  node.mac_st_gid = static_cast<uint32_t>(from.gid);
  node.mac_st_rdev = from.st_rdev;
  node.mac_st_flags = static_cast<uint32_t>(from.flags);
  return node;
}

}  // namespace

const Kiv5Node* singleFileOfKiv5Tree(const Kiv5Tree& root) {
  if (root.nodes.size() != 1) return nullptr;
  const auto& [name, node] = *root.nodes.begin();
  return name == "." && !node.isTree ? &node : nullptr;
}

Result<Node> nodeFromKiv5File(const Kiv5Node& file, const LocateKiv5Blob& locate) {
  Node node = nodeWithAttributes(file);
  for (const BlobKey& key : file.dataBlobKeys) node.dataBlobLocs.push_back(TRY(locate(key)));
  if (file.aclBlobKey) {
    auto acl = locate(*file.aclBlobKey);
    // Only an ACL that is not found is left out. Any other error fails the file, or a passing
    // fault would silently drop its ACL. Content and extended attributes must be found.
    if (!acl && !acl.error().isNotFound()) return fail(acl.error());
    if (acl) node.aclBlobLoc = *std::move(acl);
  }
  if (file.xattrsBlobKey) node.xattrsBlobLocs.push_back(TRY(locate(*file.xattrsBlobKey)));
  node.itemSize = file.uncompressedDataSize;
  node.containedFilesCount = 1;
  return node;
}

Result<Node> nodeFromKiv5Directory(const Kiv5Tree& directory, BlobLoc treeBlobLoc, const Tree& tree,
                                   const LocateKiv5Blob& locate) {
  Node node = nodeWithAttributes(directory);
  node.treeBlobLoc = std::move(treeBlobLoc);
  if (directory.aclBlobKey) node.aclBlobLoc = TRY(locate(*directory.aclBlobKey));
  if (directory.xattrsBlobKey) node.xattrsBlobLocs.push_back(TRY(locate(*directory.xattrsBlobKey)));
  // Both sums come from the child nodes, so subdirectories in `tree` must have been completed
  // before. Those fresh from treeFromKiv5Tree have only the place of their tree.
  node.itemSize = tree.itemSize();
  node.containedFilesCount = tree.containedFilesCount();
  return node;
}

Result<Tree> treeFromKiv5Tree(const Kiv5Tree& directory, Kiv5Repo& repo) {
  const auto locate = [&](const BlobKey& key) { return repo.likelyBlobLoc(key); };
  std::vector<Tree::Child> children;
  for (const auto& [name, child] : directory.nodes) {
    Node node;
    if (!child.isTree) {
      node = TRY(nodeFromKiv5File(child, locate));
    } else if (child.dataBlobKeys.empty()) {
      return fail(Kiv5Repo::errorDomain, -1, "a directory has no tree: " + name);
    } else {
      const BlobKey& key = child.dataBlobKeys.front();
      auto place = repo.treeBlobLoc(key);
      // A tree that is not found doesn't fail its siblings: the node keeps the name and the way of
      // opening it, and the loss shows when that directory is read.
      if (!place && !place.error().isNotFound()) return fail(place.error());
      node.treeBlobLoc = place ? *std::move(place)
                               : BlobLoc{.blobIdentifier = key.sha1,
                                         .stretchEncryptionKey = key.stretchEncryptionKey,
                                         .compressionType = key.compressionType};
    }
    children.push_back({name, std::make_shared<const Node>(std::move(node))});
  }
  return Tree(std::move(children));
}

BlobKey blobKeyOfKiv5BlobLoc(const BlobLoc& blobLoc) {
  BlobKey key;
  key.sha1 = blobLoc.blobIdentifier;
  if (blobLoc.relativePath->starts_with("/glacier/")) key.storageType = BlobKey::kS3Glacier;
  // These two go along because the name alone doesn't say how to decrypt and uncompress the
  // object.
  key.stretchEncryptionKey = blobLoc.stretchEncryptionKey;
  key.compressionType = blobLoc.compressionType;
  return key;
}

}  // namespace kiv
