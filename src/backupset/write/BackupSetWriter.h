#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/BlobLocReader.h"
#include "backupset/write/PackSetWriter.h"
#include "core/crypto/Decryptor.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encryptor.h"
#include "model/BackupPlan.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Puts objects into a backup set, each content once. Made for one job; all that is lent must outlive the writer.
// Workers may call it at the same time, each with its own buffers.
//
// Before the first put, BackupSetDB::setUncommittedInvalid() must have been called.
class BackupSetWriter final {
 public:
  static constexpr std::string_view errorDomain = "BackupSetWriterErrorDomain";

  // No encryptor and decryptor for a backup set that is not encrypted. The type of the blob identifiers is that of the
  // set's BackupConfig. When validating, a stored copy is read back before it is used again.
  BackupSetWriter(const StorageLocationFS& slfs, const BackupPlan& backupPlan, const Encryptor* encryptor,
                  const Decryptor* decryptor, int32_t blobIdentifierType, BackupSetDB& index, bool validate);

  struct PutBlob {
    BlobLoc blobLoc;
    bool uploaded = false;  // false: the set had it
  };
  // The blob may lie in the plaintext buffer. If that belongs to a chunk of the MemoryAllowance, its memory is given
  // back as soon as possible. The description is for the log.
  Result<PutBlob> putBlob(ByteView blob, std::string_view blobDescription, const std::string& backupFolderUUID,
                          BufferSet& buffers, const UploadOptions& options, MemoryAllowance::Chunk* memory = nullptr);
  Result<BlobLoc> putTree(const Tree& tree, const std::string& backupFolderUUID, BufferSet& buffers,
                          const UploadOptions& options);
  // Stores all that was put before, for every folder, and then the record.
  Result<> putBackupRecord(const BackupRecord& record, const UploadOptions& options);

  // Whether a file that the index knows is still there. The index or the storage location may be a copy of an earlier
  // day, and clean-up may have removed the file since. Asks once for each file.
  Result<bool> isStored(const std::string& relativePath, OpDelegate* opDelegate);

  // Packs of file data may be gone from the storage location. Earlier jobs have found some of them to be gone; this
  // call looks which ones still are. To be made before any other.
  Result<> findLostPacks(OpDelegate* opDelegate);
  size_t countOfLostPacks() const { return countOfLostPacks_; }  // grows when a put finds another pack to be gone
  // One of the packs that puts have found to be gone or, when validating, damaged, if there are any.
  std::optional<std::string> newlyLostPack();
  // Whether data or attributes of the item were in a lost pack. Asks neither the index nor the storage location.
  bool hasLostData(const Node& node);

  // Whoever reads a large chunk into a buffer needs an allowance from here first.
  MemoryAllowance& memory() { return memory_; }

 private:
  using Checksum = std::string (*)(ByteView);
  class BlobBeingPut;

  // Compresses and encrypts the plaintext into the compressed buffer, as it is to be stored. With the keys of an
  // existing object, this gives the same bytes again.
  Result<ByteView> storedForm(ByteView plaintext, BufferSet& buffers, const ObjectKeys* keys = nullptr,
                              MemoryAllowance::Chunk* memory = nullptr) const;
  Result<std::string> blobIdentifierForBytes(ByteView bytes) const;
  bool hasVersionOneKeys() const { return encryptor_ && encryptor_->keySet().encryptionVersion() == 1; }
  void addLostPack(const std::string& relativePath);
  Result<> packIsLost(const std::string& relativePath, OpDelegate* opDelegate);
  // Calls `visit`, on several threads, for each of these packs of file data.
  using VisitPack = std::function<Result<>(const std::string& relativePath, const Item* listed)>;
  Result<> visitBlobPacks(BlobPacks which, OpDelegate* opDelegate, const VisitPack& visit);
  Result<PackSetWriter*> packSetWriter(const std::string& backupFolderUUID);

  Result<std::optional<BlobLoc>> existingBlob(const std::string& blobIdentifier, ByteView blob,
                                              const std::string& storageClass, BufferSet& buffers,
                                              OpDelegate* opDelegate);
  Result<BlobLoc> putStandaloneBlob(ByteView object, const std::string& blobIdentifier, const std::string& storageClass,
                                    const UploadOptions& options);
  Result<std::optional<BlobLoc>> existingTree(const std::string& blobIdentifier, BufferSet& buffers,
                                              OpDelegate* opDelegate);

  // --- Validating (BackupSetWriterValidation.cpp) ---

  // Succeeds when the stored blob is good; the error says what is wrong.
  Result<> validateBlobLoc(const BlobLoc& blobLoc, ByteView blob, const std::string& storageClass,
                           const std::optional<std::string>& itemChecksum, BufferSet& buffers, OpDelegate* opDelegate);
  Result<> compareChecksum(Checksum checksum, std::string_view itemChecksum, const BlobLoc& blobLoc, ByteView blob,
                           BufferSet& buffers, OpDelegate* opDelegate) const;
  enum class NamedBy { plaintext, storedForm };  // what the blob identifier is the digest of
  Result<> readBack(const BlobLoc& blobLoc, NamedBy namedBy, BufferSet& buffers, OpDelegate* opDelegate);
  Result<uint64_t> lengthOfStoredForm(ByteView blob, BufferSet& buffers) const;

  const StorageLocationFS& slfs_;
  const std::string planUUID_;
  const BackupSetPaths paths_;
  const Encryptor* const encryptor_;
  const Decryptor* const decryptor_;
  const int32_t blobIdentifierType_;
  BackupSetDB& index_;
  const bool validate_;
  BlobLocReader blobLocReader_;
  MemoryAllowance memory_;
  UploadTurns turns_;
  std::map<std::string, PackSetWriter> packSetWritersByBackupFolderUUID_;  // never changes

  std::atomic<size_t> countOfLostPacks_ = 0;        // the size of lostPacks_, for those who don't take the mutex
  std::atomic<bool> searchedForLostPacks_ = false;  // among all packs, after a put has found the first one

  std::mutex mutex_;                             // guards all below
  std::unordered_set<std::string> storedFiles_;  // known to be at the storage location
  std::unordered_set<std::string> lostPacks_;    // known to be gone
  std::optional<std::string> newlyLostPack_;
  std::unordered_set<std::string> blobsBeingPut_;  // by identifier
  std::condition_variable blobWasPut_;
};

}  // namespace kiv
