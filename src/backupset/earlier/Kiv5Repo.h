#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/earlier/Kiv5Bucket.h"
#include "backupset/earlier/PackSetDB.h"
#include "backupset/read/BlobLocReader.h"
#include "model/Kiv5Commit.h"
#include "model/Kiv5Tree.h"

namespace kiv {

// Reads one folder of a version-5 backup:
//
//   const KeySet keySet = TRY(openKiv5KeySet(slfs, computer, ...));
//   const auto bucket = TRY(Kiv5Bucket::read(slfs, computer, folder, keySet, opDelegate));
//   const auto repo = TRY(Kiv5Repo::open(slfs, bucket, keySet));
//
//   /{computer}/bucketdata/{bucket}/refs/heads/master    the newest commit: 40 digits, "Y" if its key is salted
//   /{computer}/packsets/{bucket}-trees/{SHA-1}.pack     commits and trees
//   /{computer}/packsets/{bucket}-blobs/{SHA-1}.pack     small blobs; of storage types 2 and 3 below /glacier
//   /{computer}/objects, objects2                        other blobs, below 0, 1 or 2 levels of directories
//   /glacier/{computer}/objects/{SHA-1}                  the same of storage type 3
//
// Packs and single blobs of storage type 2 are archives of a vault.
//
// What is in packs is found by their indexes on this computer. Kiv5CacheJobManager::cacheIndexes brings them up to
// date: call it first, or objects seem to be missing (-2). One repository serves all workers of a job.
class Kiv5Repo final {
 public:
  static constexpr std::string_view errorDomain = "Kiv5RepoErrorDomain";

  // The pack sets of a bucket: of trees, of blobs, and if it is in a vault, of the blobs there.
  static std::vector<PackSetId> packSets(const Kiv5Bucket& bucket, int64_t storageLocationDbId);

  // The storage location must outlive the repository.
  static Result<std::unique_ptr<Kiv5Repo>> open(const StorageLocationFS& slfs, Kiv5Bucket bucket, KeySet keySet);

  const Kiv5Bucket& bucket() const { return bucket_; }

  // --- Reading. Damage or a wrong password is code::kWrongPassword, what is missing -2. ---

  // The newest commit; none when there is no backup.
  Result<std::optional<BlobKey>> headBlobKey(OpDelegate* opDelegate) const;
  Result<Kiv5Commit> commitWithBlobKey(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate);
  Result<Kiv5Tree> treeWithBlobKey(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate);
  // The content of any object except those in a vault. It lies in one of the buffers.
  Result<ByteView> readBlob(const BlobKey& key, BufferSet& buffers, DataTransferDelegate* dtd, OpDelegate* opDelegate);

  // --- Places, as sets of today name them. A BlobLocReader with the same keys reads them. ---

  std::string treePacksDirectory() const { return packSets_[0]->id().packsDirectory(); }
  Result<BlobLoc> treeBlobLoc(const BlobKey& key);
  // The place of a blob in a pack or a vault ("glacier:VAULT:ARCHIVE"). None for a blob that is a file by itself, which
  // only the storage location can find.
  Result<std::optional<BlobLoc>> packedBlobLoc(const BlobKey& key);
  // The place of any blob. Asks the storage location for a blob that is a file by itself.
  Result<BlobLoc> blobLoc(const BlobKey& key, OpDelegate* opDelegate);
  // The place of any blob without asking: a file has the likeliest path then, and length 0. readBlob also tries the
  // others.
  Result<BlobLoc> likelyBlobLoc(const BlobKey& key);
  // The size of the pack in this archive; 0 when the archive is no pack.
  Result<uint64_t> sizeOfGlacierPackWithArchiveId(const std::string& archiveId);

 private:
  Kiv5Repo(const StorageLocationFS& slfs, Kiv5Bucket bucket, std::unique_ptr<Decryptor> decryptor);
  Result<ByteView> readTree(const BlobKey& key, BufferSet& buffers, OpDelegate* opDelegate);
  Result<std::optional<BlobLoc>> locInPack(const BlobKey& key, PackSetDB& packs);
  void putInVault(BlobLoc& loc, const std::string& archiveId) const;
  std::vector<std::string> possibleObjectPaths(const BlobKey& key) const;

  const StorageLocationFS& slfs_;
  const Kiv5Bucket bucket_;
  const std::unique_ptr<Decryptor> decryptor_;
  BlobLocReader reader_;
  std::vector<std::unique_ptr<PackSetDB>> packSets_;  // in the order of packSets()
};

}  // namespace kiv
