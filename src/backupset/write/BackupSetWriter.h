#pragma once

#include <condition_variable>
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

// Puts objects into a backup set, each content once. Made for one job, and ends before all that it was given. Workers
// may call it at the same time, each with its own buffers.
//
// What an earlier writer left in the index without storing it must have been marked invalid before the first put.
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
  // The blob may lie in the plaintext buffer, whose memory is given back as soon as it can be, if it is a chunk's. The
  // description is for the log.
  Result<PutBlob> putBlob(ByteView blob, std::string_view blobDescription, const std::string& backupFolderUUID,
                          BufferSet& buffers, const UploadOptions& options, MemoryAllowance::Chunk* memory = nullptr);
  Result<BlobLoc> putTree(const Tree& tree, const std::string& backupFolderUUID, BufferSet& buffers,
                          const UploadOptions& options);
  // Stores all that was put before, of every folder, and then the record.
  Result<> putBackupRecord(const BackupRecord& record, const UploadOptions& options);

  // Whether a file that the index knows is still there. The index or the storage location may be a copy of an earlier
  // day, and clean-up may have removed the file since. Asks once for each file.
  Result<bool> isStored(const std::string& relativePath, OpDelegate* opDelegate);

  // To be asked before a large chunk is read into a buffer.
  MemoryAllowance& memory() { return memory_; }

 private:
  using Checksum = std::string (*)(ByteView);
  class BlobBeingPut;

  // What is stored for a plaintext. Lies in the compressed buffer. With the keys of an existing object, the same bytes
  // again.
  Result<ByteView> storedForm(ByteView plaintext, BufferSet& buffers, const ObjectKeys* keys = nullptr,
                              MemoryAllowance::Chunk* memory = nullptr) const;
  Result<std::string> blobIdentifierForBytes(ByteView bytes) const;
  bool hasVersionOneKeys() const { return encryptor_ && encryptor_->keySet().encryptionVersion() == 1; }
  Result<PackSetWriter*> packSetWriter(const std::string& backupFolderUUID);

  Result<std::optional<BlobLoc>> existingBlob(const std::string& blobIdentifier, ByteView blob,
                                              const std::string& storageClass, BufferSet& buffers,
                                              OpDelegate* opDelegate);
  Result<BlobLoc> putStandaloneBlob(ByteView object, const std::string& blobIdentifier, const std::string& storageClass,
                                    const UploadOptions& options);
  Result<std::optional<BlobLoc>> existingTree(const std::string& blobIdentifier, BufferSet& buffers,
                                              OpDelegate* opDelegate);

  // --- Validating (BackupSetWriterValidation.cpp) ---

  // Whether a stored blob is good; the error says what is wrong.
  Result<> validateBlobLoc(const BlobLoc& blobLoc, ByteView blob, const std::string& storageClass,
                           const std::optional<std::string>& itemChecksum, BufferSet& buffers, OpDelegate* opDelegate);
  Result<> compareChecksum(Checksum checksum, std::string_view itemChecksum, const BlobLoc& blobLoc, ByteView blob,
                           BufferSet& buffers, OpDelegate* opDelegate) const;
  Result<> readBack(const BlobLoc& blobLoc, bool isNamedByPlaintext, BufferSet& buffers, OpDelegate* opDelegate);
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

  std::mutex mutex_;                               // guards all below
  std::unordered_set<std::string> storedFiles_;    // that were asked for
  std::unordered_set<std::string> blobsBeingPut_;  // by identifier
  std::condition_variable blobWasPut_;
};

}  // namespace kiv
