#pragma once

#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/format/BackupRecord.h"
#include "kivagent/restore/RestoreSource.h"

namespace kiv {

// A version-5 backup.
class Kiv5RestoreSource final : public RestoreSource {
 public:
  // Such a record has no node, but names the root tree. It may be that of a set that a plan has taken over.
  static bool isNeededFor(const BackupRecord& record) { return !record.node && record.kiv5TreeBlobKey.is_object(); }

  // After the indexes have been cached. What is lent must outlive it.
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
