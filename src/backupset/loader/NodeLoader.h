#pragma once

#include "backupset/format/Tree.h"
#include "backupset/loader/BackupRecordSaver.h"

namespace kiv {

// Archives in vaults can't be listed: that a node refers to one is all that is known of it.
inline constexpr std::string_view kVaultStorageClass = "GLACIER_VAULT";
inline bool isInVault(const BlobLoc& blobLoc) {
  return blobLoc.relativePath->starts_with("glacier:");
}

// In the error of a record that can't be loaded: the file without which it can't, or that is damaged.
inline constexpr const char* kBadObject = "badObject";

// The row of a blob that lies there, in packed_blobs or unpacked_blobs. One that is new to the index is entered, if its
// pack or file has been listed, or is in a vault; else this is -2.
Result<int64_t> dbIdForBlobLoc(const BlobLoc& blobLoc, DBLWorkItem::Context& context);

// Enters what one node refers to. For a directory whose tree is new to the index, its children follow.
class NodeLoader final : public DBLWorkItem {
 public:
  explicit NodeLoader(std::shared_ptr<const Tree::Child> child) : child_(std::move(child)) {}

  Result<> process(Context& context) override;

 private:
  Result<> addBlobs(std::span<const BlobLoc> blobLocs, std::string_view suffix, Context& context);
  Result<> loadTree(Context& context);

  const std::shared_ptr<const Tree::Child> child_;  // keeps its tree
};

}  // namespace kiv
