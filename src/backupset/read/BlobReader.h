#pragma once

#include "core/crypto/Decryptor.h"
#include "core/io/Buffer.h"

namespace kiv {

// Turns the stored bytes of one object back into its plaintext. Any thread may use it; the buffers belong to the
// caller.
class BlobReader final {
 public:
  // No decryptor for a backup set that is not encrypted. It must outlive the reader.
  explicit BlobReader(const Decryptor* decryptor) : decryptor_(decryptor) {}

  // Takes the first bytes of the encryptedCompressedBuffer. The plaintext lies in one of the buffers, and stays there
  // until that is used again.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 bool stretchEncryptionKey, int32_t compressionType) const;
  // The same for an object of version 5. There may be several copies, compressed in different ways, of which any may be
  // at hand: its name, a digest of the plaintext, tells what this one is. The type is the likeliest one.
  Result<ByteView> decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                 bool stretchEncryptionKey, int32_t compressionType,
                                                 std::string_view name) const;

 private:
  const Decryptor* decryptor_;
};

}  // namespace kiv
