#pragma once

#include <functional>

#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/format/Tree.h"

// Version-5 files and directories as nodes and trees of today. Their blobs stay where they are, and the nodes name
// their places.
//
// In version 5, the attributes of a directory are in its own tree, not in its parent's. Items that are missing there
// (Kiv5Tree::missingNodes) have no data, and get no node.
namespace kiv {

// The place of a blob. Kiv5Repo::blobLoc is exact, and may ask the storage location; likelyBlobLoc never does.
using LocateKiv5Blob = std::function<Result<BlobLoc>(const BlobKey& key)>;

// The file, for a folder of which only a single file was backed up: the root tree's one child, named ".". Otherwise
// null.
const Kiv5Node* singleFileOfKiv5Tree(const Kiv5Tree& root);

// Converts anything but a directory. An ACL that is missing is left out.
Result<Node> nodeFromKiv5File(const Kiv5Node& file, const LocateKiv5Blob& locate);

// Converts the directory itself. Its children are in `tree`, which lies at `treeBlobLoc`. Its size and number of files
// are the sums over the children.
Result<Node> nodeFromKiv5Directory(const Kiv5Tree& directory, BlobLoc treeBlobLoc, const Tree& tree,
                                   const LocateKiv5Blob& locate);

// Converts the children, for callers that read one directory after the other. Of a directory among them, only the place
// of its tree is known; after reading that, nodeFromKiv5Directory gives the rest. The place of a missing tree has its
// name, but no path. Asks nothing of the storage location.
Result<Tree> treeFromKiv5Tree(const Kiv5Tree& directory, Kiv5Repo& repo);

// Makes the key of an object from the place that a converted node names. The repository reads objects by their keys,
// since places of standalone objects have no length, and may have the wrong path. Not for objects in a vault.
BlobKey blobKeyOfKiv5BlobLoc(const BlobLoc& blobLoc);

}  // namespace kiv
