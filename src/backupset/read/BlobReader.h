#pragma once

#include "backupset/format/BlobLoc.h"
#include "core/crypto/Decryptor.h"
#include "core/io/Buffer.h"

namespace kiv {

// Turns the stored bytes of one object back into its plaintext. Any thread may use it; the buffers belong to the
// caller.
class BlobReader final {
 public:
  // No decryptor for a backup set that is not encrypted. It must outlive the reader.
  explicit BlobReader(const Decryptor* decryptor) : decryptor_(decryptor) {}

  // Decodes the first bytes of the encryptedCompressedBuffer, which are overwritten unless `keepsStored` is true. The
  // plaintext lies in one of the buffers, until that is used again.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 bool stretchEncryptionKey, int32_t compressionType,
                                                 bool keepsStored) const;
  // Decodes the object of a location, and compares its name, which is a digest. This finds damage that the encryption
  // doesn't, and another object in its place: both are code::kDamaged.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 const BlobLoc& blobLoc) const;

 private:
  bool isNamed(std::string_view name, ByteView stored, ByteView plaintext) const;

  const Decryptor* decryptor_;
};

}  // namespace kiv
