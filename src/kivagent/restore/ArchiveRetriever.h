#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "backupset/read/BlobLocReader.h"

namespace kiv {

// The backup set that a restore reads, with what else a retriever needs. All of this outlives the retriever.
struct ArchivedBackupSet {
  const StorageLocation& location;
  const StorageLocationFS& slfs;
  BlobLocReader& reader;
  bool containsGlacierArchives;   // blobs may lie at "glacier:VAULT:ARCHIVE"
  const Json& destinationParams;  // the restore's; only "glacierRetrievalTier" matters here
  const std::string& activityUUID;
  const char* cacheDirectory;  // a name in the location's cache, for data from archives
};

// Reads the blobs of a restore. This class is for storage locations whose objects can be read at any time. Classes for
// archives override all of it: there, objects must be requested, and can be read hours later. Any thread.
class ArchiveRetriever {
 public:
  explicit ArchiveRetriever(BlobLocReader& reader) : reader_(reader) {}
  virtual ~ArchiveRetriever() = default;

  // Whether data of this storage class can only be read after a request.
  virtual bool needsRequests(std::string_view /*storageClass*/) const { return false; }
  virtual Result<> prepare(OpDelegate*) { return {}; }  // once, before all else
  // Asks for the object that holds the blob. Returns false if the object was asked for before. Called for all blobs
  // first, and then again for those that can't be read yet, because their objects may have come and gone. If the
  // request is refused, read() tells why.
  virtual bool request(const BlobLoc&, OpDelegate*) { return false; }
  // Fails with code::kArchived, in whatever domain, as long as the object can't be downloaded.
  virtual Result<ByteView> read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                                OpDelegate* opDelegate) {
    return reader_.readBlob(blobLoc, buffers, dtd, opDelegate);
  }
  virtual void finish() {}  // always, also after a stop or when prepare() failed

  std::chrono::milliseconds pause{30'000};  // before a blob that can't be downloaded yet is tried again

 protected:
  BlobLocReader& reader_;
};

}  // namespace kiv
