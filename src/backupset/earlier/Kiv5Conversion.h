#pragma once

#include <functional>

#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/format/Tree.h"

// Version-5 files and directories as nodes and trees of today. Their blobs stay where they are: only places are made.
//
// Where the two differ: the attributes of a directory are in its own tree, not in its parent's. What is missing
// (Kiv5Tree::missingNodes) has no data, and no node.
namespace kiv {

// The place of a blob. Kiv5Repo::blobLoc is exact, and may ask the storage location; likelyBlobLoc never does.
using LocateKiv5Blob = std::function<Result<BlobLoc>(const BlobKey& key)>;

// What a folder is if only a single file was backed up: the root tree's one child, "." by name. Otherwise null.
const Kiv5Node* singleFileOfKiv5Tree(const Kiv5Tree& root);

// Anything but a directory. An ACL that is missing is left out.
Result<Node> nodeFromKiv5File(const Kiv5Node& file, const LocateKiv5Blob& locate);

// The directory itself, whose children are in `tree`, which lies at `treeBlobLoc`. Its size and number of files are
// the sums over the children.
Result<Node> nodeFromKiv5Directory(const Kiv5Tree& directory, BlobLoc treeBlobLoc, const Tree& tree,
                                   const LocateKiv5Blob& locate);

// The children, for whoever reads one directory after the other. Of a directory among them nothing is known but where
// its tree is, and after that is read, nodeFromKiv5Directory gives the rest. A missing tree has a place that names it
// and no path. Asks nothing of the storage location.
Result<Tree> treeFromKiv5Tree(const Kiv5Tree& directory, Kiv5Repo& repo);

// Names the object of such a place again, to read it with the repository: standalone objects have no length here, and
// may lie elsewhere. Not for what is in a vault.
BlobKey blobKeyOfKiv5BlobLoc(const BlobLoc& blobLoc);

}  // namespace kiv
