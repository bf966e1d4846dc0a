#include "backupset/write/BackupSetWriter.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/DropboxHash.h"
#include "core/crypto/MD5Hash.h"
#include "core/crypto/QuickXorHash.h"
#include "core/crypto/SHA1Hash.h"

// Checks stored objects before they are used again. This works in the validation set of the caller's buffers, since the
// others may hold what is to be stored.
namespace kiv {

static BufferSet& validationSet(BufferSet& buffers) {
  if (!buffers.validationBufferSet) buffers.validationBufferSet = std::make_unique<BufferSet>("validation");
  return *buffers.validationBufferSet;
}

// The function that computes the same kind of checksum, or null.
static auto checksumLike(std::string_view itemChecksum) -> std::string (*)(ByteView) {
  for (const auto& [prefix, checksum] :
       {std::pair<std::string_view, std::string (*)(ByteView)>{"md5:", MD5Hash::hashData},
        {"sha1:", SHA1Hash::hashData},
        {"dropbox:", DropboxHash::hashData},
        {"quickXorHash:", QuickXorHash::hashData}})
    if (itemChecksum.starts_with(prefix)) return checksum;
  return nullptr;
}

Result<uint64_t> BackupSetWriter::lengthOfStoredForm(ByteView blob, BufferSet& buffers) const {
  const ByteView object = TRY(storedForm(blob, validationSet(buffers)));
  return object.size();
}

Result<> BackupSetWriter::validateBlobLoc(const BlobLoc& blobLoc, ByteView blob, const std::string& storageClass,
                                          const std::optional<std::string>& itemChecksum, BufferSet& buffers,
                                          OpDelegate* opDelegate) {
  // A provider's checksum saves reading the object back, if this writer makes the same bytes from the blob.
  Checksum checksum = nullptr;
  if (itemChecksum && blobLoc.compressionType == BlobLoc::kLZ4 && blobLoc.stretchEncryptionKey &&
      !slfs_.provider().lacksChecksums) {
    checksum = checksumLike(*itemChecksum);
    if (!checksum) LOG_WARN("unknown item checksum type for {}: {}", blobLoc.blobIdentifier, *itemChecksum);
  }
  // Reading an archived object takes hours, and costs.
  const bool isArchived = storageClass == "GLACIER" || storageClass == "DEEP_ARCHIVE";
  if (isArchived && (!checksum || encryptor_)) return {};

  const NamedBy namedBy = hasVersionOneKeys() ? NamedBy::storedForm : NamedBy::plaintext;
  auto valid = checksum ? compareChecksum(checksum, *itemChecksum, blobLoc, blob, buffers, opDelegate)
                        : readBack(blobLoc, namedBy, buffers, opDelegate);
  // In S3 buckets with encryption keys of their own, the listed checksum only looks like an MD5. So the object is read.
  if (!valid && checksum && !isArchived && slfs_.provider().isS3Compatible)
    valid = readBack(blobLoc, namedBy, buffers, opDelegate);
  if (!valid) LOG_ERROR("validation failed for {}: {}", blobLoc.description(), valid.error());
  return valid;
}

Result<> BackupSetWriter::compareChecksum(Checksum checksum, std::string_view itemChecksum, const BlobLoc& blobLoc,
                                          ByteView blob, BufferSet& buffers, OpDelegate* opDelegate) const {
  std::optional<ObjectKeys> keys;
  if (encryptor_ && !hasVersionOneKeys()) {
    std::array<uint8_t, encryptedBlobHeaderLength> header;
    const uint64_t count = TRY(slfs_.readContentsOfRange(ByteRange{blobLoc.offset, header.size()},
                                                         *blobLoc.relativePath, header, nullptr, opDelegate));
    if (count < header.size())
      return fail(
          errorDomain, -1,
          fmt::format("failed to read {} bytes from {} (received {})", header.size(), *blobLoc.relativePath, count));
    keys = TRY(decryptor_->objectKeys(header));
  }
  const ByteView object = TRY(storedForm(blob, validationSet(buffers), keys ? &*keys : nullptr));
  if (equalIgnoringCase(checksum(object), itemChecksum.substr(itemChecksum.find(':') + 1))) return {};
  return fail(errorDomain, -1, "Incorrect checksum");
}

Result<> BackupSetWriter::readBack(const BlobLoc& blobLoc, NamedBy namedBy, BufferSet& buffers,
                                   OpDelegate* opDelegate) {
  // This must read the object at the storage location, and no cached copy. The reader keeps none of large packs.
  BlobLoc stored = blobLoc;
  stored.isLargePack = true;
  BufferSet& own = validationSet(buffers);
  const ByteView plaintext = TRY(blobLocReader_.readBlob(stored, own, nullptr, opDelegate));
  const ByteView named =
      namedBy == NamedBy::plaintext ? plaintext : own.encryptedCompressedBuffer.first(blobLoc.length);
  const std::string identifier = TRY(blobIdentifierForBytes(named));
  if (identifier == blobLoc.blobIdentifier) return {};
  return fail(errorDomain, -1, "Incorrect checksum");
}

}  // namespace kiv
