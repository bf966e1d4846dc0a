#pragma once

#include <map>
#include <string>

#include "backupset/format/Tree.h"
#include "core/crypto/Encryptor.h"

namespace kiv {

// Stores a directory whose only child, "again", is the directory itself. Its location has no blob identifier, since no
// tree can contain its own digest.
inline Node storeCyclicTree(const std::string& path, const Encryptor& encryptor, std::map<std::string, Bytes>& files) {
  BlobLoc place{.isPacked = true, .relativePath = path, .compressionType = BlobLoc::kNone};
  for (int time = 0; time < 2; ++time) {  // the second tree knows its own length
    Bytes tree;
    const auto child = std::make_shared<const Node>(Node{.treeBlobLoc = place});
    Tree({{"again", child}}).writeToData(tree).value();
    place.length = (files[path] = encryptor.encrypt(tree, true).value()).size();
  }
  return {.treeBlobLoc = place};
}

}  // namespace kiv
