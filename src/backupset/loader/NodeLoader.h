#pragma once

#include "backupset/format/Tree.h"
#include "backupset/loader/BackupRecordSaver.h"

namespace kiv {

// Archives in vaults can't be listed: the index knows them only from the nodes that refer to them.
inline constexpr std::string_view kVaultStorageClass = "GLACIER_VAULT";
inline bool isInVault(const BlobLoc& blobLoc) {
  return blobLoc.relativePath->starts_with("glacier:");
}

// A key in the error of a record that can't be loaded. Its value is the path of the file that is missing or damaged.
inline constexpr const char* kBadObject = "badObject";

// Returns the row id of the blob at this place, in packed_blobs or unpacked_blobs. A blob that is new to the index is
// entered if its pack or file was listed, or is in a vault; otherwise this fails with -2.
Result<int64_t> dbIdForBlobLoc(const BlobLoc& blobLoc, DBLWorkItem::Context& context);

// Enters what one node refers to. For a directory whose tree is new to the index, its children follow.
class NodeLoader final : public DBLWorkItem {
 public:
  explicit NodeLoader(std::shared_ptr<const Tree::Child> child) : child_(std::move(child)) {}

  Result<> process(Context& context) override;

 private:
  Result<> addBlobs(std::span<const BlobLoc> blobLocs, std::string_view suffix, Context& context);
  Result<> loadTree(Context& context);

  const std::shared_ptr<const Tree::Child> child_;  // keeps its whole tree in memory
};

}  // namespace kiv
