#include "backupset/read/BlobReader.h"

#include <fmt/format.h>

#include <algorithm>

#include "backupset/read/Kiv5PackRecord.h"
#include "core/codec/GZip.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Digest.h"
#include "core/crypto/Encoding.h"

namespace kiv {

// An object that is not compressed stays where it is.
static Result<ByteView> uncompress(ByteView object, int32_t compressionType, Buffer& into, uint64_t most) {
  if (compressionType == BlobLoc::kNone) return object;
  if (compressionType != BlobLoc::kGzip && compressionType != BlobLoc::kLZ4)
    return fail("BlobReaderErrorDomain", -1, fmt::format("unknown compression type {}", compressionType));
  const uint64_t length = TRY(compressionType == BlobLoc::kGzip ? gzipInflate(object, into, most)
                                                                : LZ4Compressor::lz4Inflate(object, into, most));
  return into.first(length);
}

Result<ByteView> BlobReader::decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                           bool stretchEncryptionKey, int32_t compressionType,
                                                           bool keepsStored) const {
  ByteSpan stored = buffers.encryptedCompressedBuffer.span().first(encryptedCompressedLength);
  if (!decryptor_) return uncompress(stored, compressionType, buffers.plaintextBuffer, buffers.longestPlaintext);
  if (keepsStored) {
    TRY(buffers.compressedBuffer.growToAtLeast(stored.size()));
    std::ranges::copy(stored, buffers.compressedBuffer.bytes());
    stored = buffers.compressedBuffer.span().first(stored.size());
  }
  const ByteView object = TRY(decryptor_->decryptInPlace(stored, stretchEncryptionKey));
  if (compressionType == BlobLoc::kLZ4 && !keepsStored) {
    const uint64_t length =
        TRY(LZ4Compressor::lz4InflateInPlace(object, buffers.encryptedCompressedBuffer, buffers.longestPlaintext));
    return buffers.encryptedCompressedBuffer.first(length);
  }
  return uncompress(object, compressionType, buffers.plaintextBuffer, buffers.longestPlaintext);
}

bool BlobReader::isNamed(std::string_view name, ByteView stored, ByteView plaintext) const {
  const auto kind = name.size() == 40 ? Digest::Kind::sha1 : Digest::Kind::sha256;
  const auto isDigestOf = [&](std::initializer_list<ByteView> parts) {
    return hexStringWithData(Digest::of(kind, parts)) == name;
  };
  if (!decryptor_) return isDigestOf({plaintext});
  const ByteView salt = decryptor_->blobIdSalt();
  if (decryptor_->keySet().encryptionVersion() != 1) return name.empty() || isDigestOf({salt, plaintext});
  // Three kinds of names: of objects that version 5 wrote, and of blobs and of trees that were added to its sets since.
  return isDigestOf({stored}) || isDigestOf({salt, stored}) || isDigestOf({salt, plaintext});
}

Result<ByteView> BlobReader::decryptAndUncompressBufferSet(BufferSet& buffers, uint64_t encryptedCompressedLength,
                                                           const BlobLoc& blobLoc) const {
  const std::string& name = blobLoc.blobIdentifier;
  const bool mayBeNamedByStored = !decryptor_ || decryptor_->keySet().encryptionVersion() == 1;
  const bool isOneOfSeveral = isInPackOfVersion5(blobLoc);
  const auto read = [&](int32_t compressionType) {
    return decryptAndUncompressBufferSet(buffers, encryptedCompressedLength, blobLoc.stretchEncryptionKey,
                                         compressionType, mayBeNamedByStored || isOneOfSeveral);
  };
  // The envelope proves that an object is of this set, not that it is the one that was asked for.
  const auto hasName = [&](const Result<ByteView>& found) {
    return found && isNamed(name, buffers.encryptedCompressedBuffer.first(encryptedCompressedLength), *found);
  };
  const auto likeliest = read(blobLoc.compressionType);
  if (hasName(likeliest)) return likeliest;
  // Version 5 may have several copies, compressed in different ways, of which any may be at hand.
  if (isOneOfSeveral && !mayBeNamedByStored)
    for (const int32_t type : {BlobLoc::kNone, BlobLoc::kGzip, BlobLoc::kLZ4})
      if (const auto other = read(type); hasName(other)) return other;
  if (!likeliest) return likeliest;
  return fail(Decryptor::errorDomain, code::kDamaged, fmt::format("object {} is damaged", name));
}

}  // namespace kiv
