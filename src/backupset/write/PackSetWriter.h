#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/write/MemoryAllowance.h"
#include "backupset/write/UploadTurns.h"
#include "core/io/Buffer.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// How the objects of a call are uploaded. The delegates may be absent.
struct UploadOptions {
  std::optional<int64_t> objectLockDays;  // absent: nothing is locked
  uint64_t objectLockUpdateIntervalDays = 0;
  DataTransferDelegate* dtd = nullptr;
  OpDelegate* opDelegate = nullptr;

  std::optional<Date> lockUntil() const;
};

// Gathers the small objects of one backup folder into packs. A pack file is the stored forms of its objects, one after
// the other, and nothing else.
//
// A pack is filled in memory. The call that fills it up seals it and uploads it, while others go on with the next pack.
// A pack that can't be stored stays here, since callers already have locations in it; the next commit uploads it again,
// to the same path.
//
// Any thread may call. The lock is held while an object gets its place and its row in the index, never while a blob is
// copied there or a pack goes up. No call may be running when this ends.
class PackSetWriter final {
 public:
  // The storage class is that of the folder's blobs.
  PackSetWriter(const std::string& backupSetUUID, std::string storageClass, const StorageLocationFS& slfs,
                BackupSetDB& index, MemoryAllowance& memory, UploadTurns& turns);

  const std::string& storageClass() const { return storageClass_; }

  // The object is in its stored form: compressed, and encrypted if the set is. On return the index knows it; it is
  // stored after the next commit at the latest. When an upload fails, the call that filled the pack up fails.
  Result<BlobLoc> addLZ4CompressedBlob(ByteView object, bool isLargePackedBlob, const std::string& blobIdentifier,
                                       const UploadOptions& options);
  // Adds the same tree only once to each pack.
  Result<BlobLoc> addLZ4CompressedTree(const Tree& tree, ByteView object, const std::string& blobIdentifier,
                                       const UploadOptions& options);

  // All that was added before the call is stored when this succeeds.
  Result<> commitPackFiles(const UploadOptions& options);
  // Whether a pack is still in memory.
  bool holdsPack(const std::string& relativePath);

 private:
  enum Kind { kBlobs, kLargeBlobs, kTrees, kLongTrees };  // in the order in which a commit stores them
  static constexpr size_t kKinds = 4;
  struct Pack {
    Kind kind;
    Shared<std::string> relativePath;
    int64_t packFileDbId;
    Buffer buffer{"pack builder"};
    uint64_t length = 0;
    int copying = 0;  // blobs that have a place, but not all of their bytes there
    std::unordered_map<std::string, BlobLoc> treeBlobLocsByBlobIdentifier;
    uint64_t number = 0;  // counts the sealed packs
    bool isGoingUp = false;
  };
  using Lock = std::unique_lock<std::mutex>;

  // These are called with the lock held, and hold it on return.
  Result<Pack*> fillingPack(Lock& lock, Kind kind, const UploadOptions& options);
  static bool isOfTrees(Kind kind) { return kind == kTrees || kind == kLongTrees; }
  std::string pathOfNewPack(const std::string& directory, OpDelegate* opDelegate) const;
  static BlobLoc addPlace(Pack& pack, uint64_t length, const std::string& blobIdentifier);
  Pack& seal(Kind kind);
  Result<> commit(Lock& lock, const UploadOptions& options);
  Result<> advanceOldest(Lock& lock, const UploadOptions& options);
  Result<> store(Lock& lock, Pack& pack, const UploadOptions& options);

  Result<> upload(const Pack& pack, const UploadOptions& options) const;
  const std::string& storageClassOf(Kind kind) const;

  const std::string backupSetUUID_;
  const BackupSetPaths paths_;
  const std::string storageClass_;
  const StorageLocationFS& slfs_;
  BackupSetDB& index_;
  MemoryAllowance& memory_;
  UploadTurns& turns_;

  std::mutex mutex_;  // guards all below
  std::condition_variable uploadEnded_, copied_;
  std::array<std::unique_ptr<Pack>, kKinds> filling_;  // by kind; null until there is something to put in
  std::deque<std::unique_ptr<Pack>> sealed_;           // and not stored yet, oldest first
  uint64_t sealedCount_ = 0;
};

}  // namespace kiv
