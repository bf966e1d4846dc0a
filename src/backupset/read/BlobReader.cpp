#include "backupset/read/BlobReader.h"

#include "core/codec/Compression.h"
#include "core/crypto/SHA1Hash.h"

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

Result<ByteView> BlobReader::decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                           bool stretchEncryptionKey, int32_t compressionType,
                                                           std::string_view name) const {
  const auto plaintext = [&](int32_t type) {
    return decryptAndUncompressBufferSet(buffers, encryptedCompressedLength, stretchEncryptionKey, type);
  };
  const auto hasName = [&](const Result<ByteView>& found) {
    return found && SHA1Hash::hashData(decryptor_->blobIdSalt(), *found) == name;
  };
  const auto likeliest = plaintext(compressionType);
  // In encryption version 1, the name is that of the stored form.
  if (!decryptor_ || decryptor_->keySet().encryptionVersion() == 1 || hasName(likeliest)) return likeliest;
  for (const int32_t type : {kNotCompressed, kGzipCompressed, kLZ4Compressed})
    if (const auto other = plaintext(type); hasName(other)) return other;
  return plaintext(compressionType);
}

}  // namespace kiv
