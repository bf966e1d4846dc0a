#pragma once

#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/format/BackupRecord.h"
#include "kivagent/restore/RestoreSource.h"

namespace kiv {

// A version-5 backup.
class Kiv5RestoreSource final : public RestoreSource {
 public:
  // A record of version 5 has no node, but names the root tree. Sets that plans have taken over may have such records.
  static bool isNeededFor(const BackupRecord& record) { return !record.node && record.kiv5TreeBlobKey.is_object(); }

  // To be called after the pack indexes have been cached. `slfs` and `decryptor` must outlive the source.
  static Result<std::unique_ptr<RestoreSource>> open(const StorageLocationFS& slfs, Kiv5Bucket bucket, KeySet keySet,
                                                     const Decryptor& decryptor, const BlobKey& rootTree,
                                                     OpDelegate* opDelegate);

  std::shared_ptr<const Node> root() const override { return root_; }
  Result<Directory> directory(const BlobLoc& treeBlobLoc, BufferSet& buffers, OpDelegate* opDelegate) override;
  Result<BlobLoc> locate(const BlobLoc& blobLoc, OpDelegate* opDelegate) override;

 private:
  Kiv5RestoreSource(const StorageLocationFS& slfs, const Decryptor& decryptor, std::unique_ptr<Kiv5Repo> repo);

  const std::unique_ptr<Kiv5Repo> repo_;
  std::shared_ptr<const Node> root_;
};

}  // namespace kiv
