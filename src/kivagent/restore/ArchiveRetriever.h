#pragma once

#include <string>
#include <string_view>

#include "backupset/read/BlobLocReader.h"

namespace kiv {

// Reads the blobs of a restore. This one is for storage locations whose objects can be read at any time. One with an
// archive overrides it all: there, objects must be requested, and can be read hours later. Any thread.
class ArchiveRetriever {
 public:
  static constexpr int64_t kNotDownloadableYet = -45;

  explicit ArchiveRetriever(BlobLocReader& reader) : reader_(reader) {}
  virtual ~ArchiveRetriever() = default;

  // Whether data of this storage class can only be read after a request.
  virtual bool needsRequests(std::string_view /*storageClass*/) const { return false; }
  virtual Result<> prepare(OpDelegate*) { return {}; }  // once, before all else
  // Asks for the object that holds the blob, once for each object: false for one that was asked for before. The path
  // is the file that needs it.
  virtual Result<bool> request(const BlobLoc&, const std::string& /*path*/, OpDelegate*) { return false; }
  // Fails with -45, in whatever domain, as long as the object can't be downloaded.
  virtual Result<ByteView> read(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                                OpDelegate* opDelegate) {
    return reader_.readBlob(blobLoc, buffers, dtd, opDelegate);
  }
  virtual void finish() {}  // always, also after a stop or when prepare() failed

 protected:
  BlobLocReader& reader_;
};

}  // namespace kiv
