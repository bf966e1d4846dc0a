#pragma once

#include <map>
#include <string>

#include "backupset/format/Tree.h"
#include "core/crypto/Encryptor.h"

namespace kiv {

// A directory whose only child, "again", is the directory itself: its place has no name that could tell.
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
