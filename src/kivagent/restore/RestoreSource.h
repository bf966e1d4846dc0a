#pragma once

#include <memory>
#include <string>

#include "backupset/read/BlobLocReader.h"

namespace kiv {

// The backup that a restore reads. Its nodes and trees have today's form, whatever version wrote them. Any thread.
class RestoreSource {
 public:
  virtual ~RestoreSource() = default;

  // The backed-up folder, or the file if only that was backed up. Never null.
  virtual std::shared_ptr<const Node> root() const = 0;

  struct Directory {
    Tree tree;
    std::shared_ptr<const Node> node;  // the directory itself, if its parent's tree does not describe it
  };
  virtual Result<Directory> directory(const BlobLoc& treeBlobLoc, BufferSet& buffers, OpDelegate* opDelegate) = 0;

  // Where the reader finds a blob that a node names.
  virtual Result<BlobLoc> locate(const BlobLoc& blobLoc, OpDelegate* /*opDelegate*/) { return blobLoc; }
  BlobLocReader reader;

  const bool containsGlacierArchives;  // blobs may lie at "glacier:VAULT:ARCHIVE"
  const bool needsRequests;            // before it can be read, whatever the record's storage class is

 protected:
  // `decryptor` is null if the set is not encrypted. `slfs` and `decryptor` must outlive the source.
  RestoreSource(const StorageLocationFS& slfs, const std::string& backupSetUUID, const Decryptor* decryptor,
                bool containsGlacierArchives, bool needsRequests)
      : reader(slfs, backupSetUUID, decryptor),
        containsGlacierArchives(containsGlacierArchives),
        needsRequests(needsRequests) {}
};

// A record of today's version, or one that was made from a version-6.0 backup.
class BackupRecordSource final : public RestoreSource {
 public:
  BackupRecordSource(std::shared_ptr<const Node> root, const StorageLocationFS& slfs, const std::string& backupSetUUID,
                     const Decryptor* decryptor, bool containsGlacierArchives)
      : RestoreSource(slfs, backupSetUUID, decryptor, containsGlacierArchives, false), root_(std::move(root)) {}

  std::shared_ptr<const Node> root() const override { return root_; }
  Result<Directory> directory(const BlobLoc& treeBlobLoc, BufferSet& buffers, OpDelegate* opDelegate) override {
    Tree tree = TRY(reader.treeWithBlobLoc(treeBlobLoc, buffers, opDelegate));
    return Directory{std::move(tree), nullptr};
  }

 private:
  const std::shared_ptr<const Node> root_;
};

}  // namespace kiv
