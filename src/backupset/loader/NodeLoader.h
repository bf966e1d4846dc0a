#pragma once

#include "backupset/format/Tree.h"
#include "backupset/loader/Savers.h"

namespace kiv {

// Enters what one node refers to. For a directory whose tree is new to the index, its children follow.
class NodeLoader final : public DBLWorkItem {
 public:
  NodeLoader(std::shared_ptr<const Tree::Child> child, std::shared_ptr<ParentSaver> parent)
      : child_(std::move(child)), parent_(std::move(parent)) {}

  Result<> process(Context& context) override;

 private:
  Result<> addBlobs(std::span<const BlobLoc> blobLocs, std::string_view suffix, Context& context);
  Result<> loadTree(Context& context);

  const std::shared_ptr<const Tree::Child> child_;  // keeps its tree
  const std::shared_ptr<ParentSaver> parent_;
};

}  // namespace kiv
