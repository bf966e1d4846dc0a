#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "backupset/format/Tree.h"
#include "backupset/read/BlobReader.h"
#include "backupset/read/CachedFile.h"

namespace kiv {

// Reads the objects of a backup set by their locations. One reader serves all workers of a job; each has its own
// buffers.
//
// Packs of small objects are kept on this computer, where the storage location wants that. The last few stay open, and
// each is downloaded once, whoever needs it.
class BlobLocReader final {
 public:
  static constexpr std::string_view errorDomain = "BlobLocReaderErrorDomain";

  // No decryptor for a backup set that is not encrypted. All must outlive the reader.
  BlobLocReader(const StorageLocationFS& slfs, std::string backupSetUUID, const Decryptor* decryptor);

  // The plaintext lies in one of the buffers, and stays there until that is used again.
  Result<ByteView> readBlob(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                            OpDelegate* opDelegate);
  // Decodes a blob whose stored form the caller has read into the start of the encryptedCompressedBuffer.
  Result<ByteView> decodeBlob(const BlobLoc& blobLoc, uint64_t storedLength, BufferSet& buffers) const {
    return blobReader_.decryptAndUncompressBufferSet(buffers, storedLength, blobLoc);
  }
  Result<Tree> treeWithBlobLoc(const BlobLoc& blobLoc, BufferSet& buffers, OpDelegate* opDelegate);

  // Set while an index is rebuilt, and null again afterwards.
  void setLoaderStats(DBLStats* stats) { loaderStats_ = stats; }

 private:
  template <class Use>
  std::invoke_result_t<Use, ByteView> read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                                           OpDelegate* opDelegate, Use use);
  Result<> readFromStorage(const BlobLoc& blobLoc, Buffer& into, DataTransferDelegate* dtd, OpDelegate* opDelegate);
  std::shared_ptr<CachedFile> pack(const std::string& relativePath);

  const StorageLocationFS& slfs_;
  const std::string backupSetUUID_;
  const CachedFile blobPacks_;  // the directory of their copies
  const BlobReader blobReader_;
  std::atomic<DBLStats*> loaderStats_ = nullptr;

  std::mutex mutex_;                                // guards packs_
  std::vector<std::shared_ptr<CachedFile>> packs_;  // the last used ones, newest first
};

}  // namespace kiv
