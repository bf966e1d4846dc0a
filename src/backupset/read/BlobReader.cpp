#include "backupset/read/BlobReader.h"

#include "core/codec/Compression.h"

namespace kiv {

Result<ByteView> BlobReader::decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                           bool stretchEncryptionKey, int32_t compressionType) const {
  ByteView object = buffers.encryptedCompressedBuffer.first(encryptedCompressedLength);
  if (decryptor_) {
    Buffer& compressed = buffers.compressedBuffer;
    const uint64_t length = TRY(decryptor_->decrypt(object, compressed, stretchEncryptionKey));
    object = compressed.first(length);
  }
  return uncompress(object, compressionType, buffers.plaintextBuffer);
}

}  // namespace kiv
