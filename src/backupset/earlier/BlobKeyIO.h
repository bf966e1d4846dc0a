#pragma once

#include "core/io/FieldIO.h"
#include "model/BlobKey.h"

namespace kiv {

// A blob key in version-5 trees:
//
//   sha1                  StringIO; without it there is no key
//   stretchEncryptionKey  BooleanIO   tree version 14 and later
//   storageType           UInt32      17 and later, as the others
//   archiveId             StringIO
//   archiveSize           UInt64
//   archiveUploadedDate   DateIO
struct BlobKeyIO {
  // The compression type is stored elsewhere in the tree.
  static Result<std::optional<BlobKey>> read(BufferedInputStream& from, int32_t treeVersion, int32_t compressionType);
  static void write(const BlobKey& key, Bytes& to);  // with all fields
};

}  // namespace kiv
