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

  // Takes the first bytes of the encryptedCompressedBuffer, which are lost unless they are kept. The plaintext lies in
  // one of the buffers, until that is used again.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 bool stretchEncryptionKey, int32_t compressionType,
                                                 bool keepsStored) const;
  // The same for an object at its place. Its name is a digest, which tells damage where the encryption doesn't, and
  // another object in its place: that is code::kDamaged, too.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 const BlobLoc& blobLoc) const;

 private:
  bool isNamed(std::string_view name, ByteView stored, ByteView plaintext) const;

  const Decryptor* decryptor_;
};

}  // namespace kiv
