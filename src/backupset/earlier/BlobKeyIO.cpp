#include "backupset/earlier/BlobKeyIO.h"

#include "backupset/earlier/VersionedInput.h"

namespace kiv {

Result<std::optional<BlobKey>> BlobKeyIO::read(BufferedInputStream& from, int32_t treeVersion,
                                               int32_t compressionType) {
  VersionedInput input{from, treeVersion};
  const auto sha1 = TRY(StringIO::read(from));
  const bool stretchEncryptionKey = TRY(input.read<bool>(14));
  const auto storageType = TRY(input.read<uint32_t>(17));
  auto archiveId = TRY(input.read<std::optional<std::string>>(17));
  const auto archiveSize = TRY(input.read<uint64_t>(17));
  const auto archiveUploadedDate = TRY(input.read<std::optional<Date>>(17));
  if (!sha1) return std::nullopt;

  BlobKey key = TRY(BlobKey::withSHA1(*sha1));
  if (treeVersion >= 17) key.storageType = storageType;
  key.archiveId = std::move(archiveId);
  key.archiveSize = archiveSize;
  key.archiveUploadedDate = archiveUploadedDate;
  key.stretchEncryptionKey = stretchEncryptionKey;
  key.compressionType = compressionType;
  return key;
}

void BlobKeyIO::write(const BlobKey& key, Bytes& to) {
  StringIO::write(key.sha1, to);
  BooleanIO::write(key.stretchEncryptionKey, to);
  IntegerIO::writeUInt32(key.storageType, to);
  StringIO::write(key.archiveId, to);
  IntegerIO::writeUInt64(key.archiveSize, to);
  DateIO::write(key.archiveUploadedDate, to);
}

}  // namespace kiv
