#include "backupset/write/BackupSetWriter.h"

#include <algorithm>

#include "backupset/format/BackupConfig.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/DamagedDirectory.h"
#include "core/base/InParallel.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/LZ4Compressor.h"
#include "core/crypto/Encoding.h"
#include "storage/PassingTrouble.h"

namespace kiv {

// Lengths of the plaintext.
static constexpr uint64_t kLongestPackedBlob = 20'000'000, kLongestSmallBlob = 256'000;

BackupSetWriter::BackupSetWriter(const StorageLocationFS& slfs, const BackupPlan& backupPlan,
                                 const Encryptor* encryptor, const Decryptor* decryptor, int32_t blobIdentifierType,
                                 BackupSetDB& index, bool validate)
    : slfs_(slfs),
      planUUID_(backupPlan.planUUID),
      paths_(planUUID_),
      encryptor_(encryptor),
      decryptor_(decryptor),
      blobIdentifierType_(blobIdentifierType),
      index_(index),
      validate_(validate),
      blobLocReader_(slfs, planUUID_, decryptor),
      turns_(slfs.cachesPacksLocally()) {
  for (const auto& [uuid, folderPlan] : backupPlan.backupFolderPlansByUUID)
    packSetWritersByBackupFolderUUID_.try_emplace(uuid, planUUID_, folderPlan.blobStorageClass.value_or("STANDARD"),
                                                  slfs_, index_, memory_, turns_);
}

Result<PackSetWriter*> BackupSetWriter::packSetWriter(const std::string& backupFolderUUID) {
  const auto found = packSetWritersByBackupFolderUUID_.find(backupFolderUUID);
  if (found == packSetWritersByBackupFolderUUID_.end())
    return fail(errorDomain, -1, "backup folder is not in the backup plan: " + backupFolderUUID);
  return &found->second;
}

Result<ByteView> BackupSetWriter::storedForm(ByteView plaintext, BufferSet& buffers, const ObjectKeys* keys,
                                             MemoryAllowance::Chunk* memory) const {
  // The object is encrypted in place, behind the room for its header. The buffer must not grow, and move, after this.
  Buffer& buffer = buffers.compressedBuffer;
  const uint64_t start = encryptor_ && !hasVersionOneKeys() ? encryptedBlobHeaderLength : 0;
  TRY(buffer.growToAtLeast(plaintext.size() + plaintext.size() / 255 + 200));
  const uint64_t compressed = TRY(LZ4Compressor::lz4Deflate(plaintext, buffer, start));
  const ByteView object = buffer.first(start + compressed).subspan(start);
  if (memory) memory->plaintextIsDone();
  if (!encryptor_) return object;
  const uint64_t encrypted =
      TRY(keys ? encryptor_->encrypt(object, *keys, buffer, true) : encryptor_->encrypt(object, buffer, true));
  return buffer.first(encrypted);
}

Result<std::string> BackupSetWriter::blobIdentifierForBytes(ByteView bytes) const {
  if (blobIdentifierType_ != BackupConfig::kSHA1 && blobIdentifierType_ != BackupConfig::kSHA256)
    return fail(errorDomain, -1, "unknown blob identifier type");
  const auto kind = blobIdentifierType_ == BackupConfig::kSHA1 ? Digest::Kind::sha1 : Digest::Kind::sha256;
  return hexStringWithData(Digest::of(kind, {encryptor_ ? ByteView(encryptor_->blobIdSalt()) : ByteView(), bytes}));
}

// --- Blobs ---

// Copies of a file lie side by side, so several workers often have the same blob at the same time. One worker puts it;
// the others wait, and then find it. Nobody waits for another blob: one that fills a pack up takes as long as the
// upload.
class BackupSetWriter::BlobBeingPut {
 public:
  BlobBeingPut(BackupSetWriter& writer, const std::string& identifier) : writer_(writer), identifier_(identifier) {
    std::unique_lock lock(writer_.mutex_);
    writer_.blobWasPut_.wait(lock, [&] { return writer_.blobsBeingPut_.insert(identifier_).second; });
  }
  ~BlobBeingPut() {
    {
      const std::lock_guard lock(writer_.mutex_);
      writer_.blobsBeingPut_.erase(identifier_);
    }
    writer_.blobWasPut_.notify_all();
  }
  BlobBeingPut(const BlobBeingPut&) = delete;

 private:
  BackupSetWriter& writer_;
  const std::string& identifier_;
};

Result<BackupSetWriter::PutBlob> BackupSetWriter::putBlob(ByteView blob, std::string_view blobDescription,
                                                          const std::string& backupFolderUUID, BufferSet& buffers,
                                                          const UploadOptions& options,
                                                          MemoryAllowance::Chunk* memory) {
  PackSetWriter& folder = *TRY(packSetWriter(backupFolderUUID));
  std::optional<ByteView> object;
  if (hasVersionOneKeys()) object = TRY(storedForm(blob, buffers));  // these keys name a blob by its stored form
  const std::string identifier = TRY(blobIdentifierForBytes(object.value_or(blob)));
  const BlobBeingPut isPut(*this, identifier);

  PutBlob result;
  if (auto existing = TRY(existingBlob(identifier, blob, folder.storageClass(), buffers, options.opDelegate))) {
    LOG_DEBUG("repo already contains blob {} ({}) for {}", identifier, folder.storageClass(), blobDescription);
    result.blobLoc = *std::move(existing);
  } else {
    if (!object) object = TRY(storedForm(blob, buffers, nullptr, memory));
    if (blob.size() > kLongestPackedBlob)
      result.blobLoc = TRY(putStandaloneBlob(*object, identifier, folder.storageClass(), options));
    else
      result.blobLoc = TRY(folder.addLZ4CompressedBlob(*object, blob.size() > kLongestSmallBlob, identifier, options));
    result.uploaded = true;
  }
  TRY(shouldContinue(options.opDelegate));
  return result;
}

Result<BlobLoc> BackupSetWriter::putStandaloneBlob(ByteView object, const std::string& blobIdentifier,
                                                   const std::string& storageClass, const UploadOptions& options) {
  const auto directory = paths_.objects(storageClass);
  if (!directory) return fail(errorDomain, -1, "unknown storage class: " + storageClass);
  BlobLoc blobLoc{.blobIdentifier = blobIdentifier,
                  .relativePath = BackupSetPaths::object(*directory, blobIdentifier),
                  .length = object.size()};
  const auto lockUntil = options.lockUntil();
  const Item item = TRY(turns_.take(object.size(), [&] {
    return slfs_.createFile(object, *blobLoc.relativePath, storageClass, lockUntil, options.dtd, options.opDelegate);
  }));
  LOG_DEBUG("uploaded blob {} ({}) to {}", blobIdentifier, storageClass, *blobLoc.relativePath);
  TRY(index_.insertValidUnpackedBlobLoc(blobLoc, storageClass, item.checksum, lockUntil, item.versionIds));
  return blobLoc;
}

Result<bool> BackupSetWriter::isStored(const std::string& relativePath, OpDelegate* opDelegate) {
  {
    const std::lock_guard lock(mutex_);
    if (storedFiles_.contains(relativePath)) return true;
  }
  const auto item = slfs_.itemAtRelativePath(relativePath, opDelegate);
  if (!item && !item.error().isNotFound())
    TRY(blameDirectory(stringByDeletingLastPathComponent(relativePath), item.error(), slfs_, planUUID_, opDelegate));
  if (!item) {
    LOG_WARN("{} is gone from the storage location", relativePath);
    return false;
  }
  const std::lock_guard lock(mutex_);
  storedFiles_.insert(relativePath);
  return true;
}

void BackupSetWriter::addLostPack(const std::string& relativePath) {
  const std::lock_guard lock(mutex_);
  lostPacks_.insert(relativePath);
  countOfLostPacks_ = lostPacks_.size();
}

// A check that was stopped, or for which the storage location couldn't be reached, says nothing about the object.
static Result<> checkWasMade(const Error& error, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (isPassingTrouble(error)) return fail(error);
  return {};
}

// Lists each directory once, since a request for each pack would take hours in a large set.
Result<> BackupSetWriter::visitBlobPacks(BlobPacks which, OpDelegate* opDelegate, const VisitPack& visit) {
  std::map<std::string, std::vector<std::string>> packsByDirectory;
  for (std::string& pack : TRY(index_.relativePathsOfBlobPacks(which)))
    packsByDirectory[stringByDeletingLastPathComponent(pack)].push_back(std::move(pack));
  return inParallel(packsByDirectory, [&](const auto& entry) -> Result<> {
    const auto& [directory, packs] = entry;
    const auto items = slfs_.itemsByNameIfPresent(directory, opDelegate);
    if (!items && !blameDirectory(directory, items.error(), slfs_, planUUID_, opDelegate))
      return checkWasMade(items.error(), opDelegate);  // nothing is known of these packs
    for (const std::string& pack : packs) {
      const auto found = items ? items->find(lastPathComponent(pack)) : ItemsByName::const_iterator();
      TRY(visit(pack, items && found != items->end() ? &found->second : nullptr));
    }
    return {};
  });
}

// Where one pack is lost, others may be, too: somebody has deleted a directory, or a file system was repaired. So the
// first one has all others looked for, and not only those that later puts happen to need.
Result<> BackupSetWriter::packIsLost(const std::string& relativePath, OpDelegate* opDelegate) {
  const auto enter = [&](const std::string& pack) -> Result<> {
    TRY(index_.setInvalidForPackFileWithRelativePath(pack));
    addLostPack(pack);
    const std::lock_guard lock(mutex_);
    newlyLostPack_ = pack;
    return {};
  };
  if (!searchedForLostPacks_.exchange(true)) {
    auto searched =
        visitBlobPacks(BlobPacks::stored, opDelegate, [&](const std::string& pack, const Item* listed) -> Result<> {
          // A listing may be late, or cut short.
          if (listed || pack == relativePath || TRY(isStored(pack, opDelegate))) return {};
          return enter(pack);
        });
    if (!searched) {
      searchedForLostPacks_ = false;
      return searched;
    }
  }
  return enter(relativePath);  // last: if the search is broken off, the next run meets this pack again, and searches
}

std::optional<std::string> BackupSetWriter::newlyLostPack() {
  const std::lock_guard lock(mutex_);
  return newlyLostPack_;
}

Result<> BackupSetWriter::findLostPacks(OpDelegate* opDelegate) {
  return visitBlobPacks(BlobPacks::lost, opDelegate, [&](const std::string& pack, const Item* listed) -> Result<> {
    if (listed) return index_.lostPackFileIsBack(pack, *listed);
    addLostPack(pack);
    return {};
  });
}

bool BackupSetWriter::hasLostData(const Node& node) {
  if (countOfLostPacks_ == 0) return false;
  const std::lock_guard lock(mutex_);
  const auto isLost = [&](const BlobLoc& blobLoc) { return lostPacks_.contains(*blobLoc.relativePath); };
  return std::ranges::any_of(node.dataBlobLocs, isLost) || std::ranges::any_of(node.xattrsBlobLocs, isLost) ||
         (node.aclBlobLoc && isLost(*node.aclBlobLoc));
}

Result<std::optional<BlobLoc>> BackupSetWriter::existingBlob(const std::string& blobIdentifier, ByteView blob,
                                                             const std::string& storageClass, BufferSet& buffers,
                                                             OpDelegate* opDelegate) {
  const auto isGood = [&](const BlobLoc& blobLoc, const std::optional<std::string>& itemChecksum) -> Result<bool> {
    const auto valid = validateBlobLoc(blobLoc, blob, storageClass, itemChecksum, buffers, opDelegate);
    if (valid) return true;
    TRY(checkWasMade(valid.error(), opDelegate));
    LOG_INFO("replacing invalid object {}", blobLoc.description());
    if (validate_) {
      const std::lock_guard lock(mutex_);
      newlyLostPack_ = *blobLoc.relativePath;
    }
    return false;
  };

  while (const auto packed =
             TRY(index_.blobLocForNewestValidPackedBlobWithBlobIdentifier(blobIdentifier, storageClass))) {
    // A pack that is not stored yet is still in memory, with the blob as it was put there.
    if (!packed->packFileIsCommitted) return packed->blobLoc;
    if (!TRY(isStored(*packed->blobLoc.relativePath, opDelegate))) {
      TRY(packIsLost(*packed->blobLoc.relativePath, opDelegate));
      continue;  // there may be another copy
    }
    if (!validate_ || TRY(isGood(packed->blobLoc, {}))) return packed->blobLoc;
    TRY(index_.setValidForPackedBlobDbId(false, packed->packedBlobDbId));
    return std::nullopt;
  }

  const auto entry = TRY(index_.validUnpackedBlobWithBlobIdentifier(blobIdentifier, storageClass));
  if (!entry) return std::nullopt;
  if (!TRY(isStored(entry->relativePath, opDelegate))) {
    TRY(packIsLost(entry->relativePath, opDelegate));
    return std::nullopt;
  }
  if (entry->length == 0) return std::nullopt;  // it was away or empty when the index was built
  // Some objects are known only from a listing, which doesn't tell how they are encrypted and compressed. If the length
  // is the same, this writer may have stored the object: that is checked below.
  const bool isKnown = entry->stretchEncryptionKey && entry->compressionType;
  if (!isKnown && TRY(lengthOfStoredForm(blob, buffers)) != entry->length) return std::nullopt;
  const BlobLoc blobLoc{.blobIdentifier = blobIdentifier,
                        .relativePath = entry->relativePath,
                        .length = entry->length,
                        .stretchEncryptionKey = !isKnown || *entry->stretchEncryptionKey,
                        .compressionType = isKnown ? *entry->compressionType : BlobLoc::kLZ4};
  if (isKnown && !validate_) return blobLoc;
  if (!TRY(isGood(blobLoc, entry->itemChecksum))) {
    TRY(index_.setValidForUnpackedBlobDbId(false, entry->unpackedBlobDbId));
    return std::nullopt;
  }
  if (!isKnown)
    TRY(index_.updateUnpackedBlobWithDbId(entry->unpackedBlobDbId, blobLoc.stretchEncryptionKey,
                                          blobLoc.compressionType));
  return blobLoc;
}

// --- Trees ---

Result<BlobLoc> BackupSetWriter::putTree(const Tree& tree, const std::string& backupFolderUUID, BufferSet& buffers,
                                         const UploadOptions& options) {
  PackSetWriter& folder = *TRY(packSetWriter(backupFolderUUID));
  Bytes bytes;
  TRY(tree.writeToData(bytes));
  const std::string identifier = TRY(blobIdentifierForBytes(bytes));
  auto blobLoc = TRY(existingTree(identifier, buffers, options.opDelegate));
  if (!blobLoc) {
    const ByteView object = TRY(storedForm(bytes, buffers));
    blobLoc = TRY(folder.addLZ4CompressedTree(tree, object, identifier, options));
  }
  TRY(shouldContinue(options.opDelegate));
  return *std::move(blobLoc);
}

Result<std::optional<BlobLoc>> BackupSetWriter::existingTree(const std::string& blobIdentifier, BufferSet& buffers,
                                                             OpDelegate* opDelegate) {
  const auto isInMemory = [&](const std::string& pack) {
    return std::ranges::any_of(packSetWritersByBackupFolderUUID_,
                               [&](auto& folder) { return folder.second.holdsPack(pack); });
  };
  while (const auto blobLoc = TRY(index_.blobLocForNewestValidTreeWithBlobIdentifier(blobIdentifier))) {
    const std::string& pack = *blobLoc->relativePath;
    if (isInMemory(pack)) return blobLoc;
    if (!TRY(isStored(pack, opDelegate))) {
      TRY(index_.setInvalidForPackFileWithRelativePath(pack));
      continue;
    }
    if (!validate_) return blobLoc;
    const auto valid = readBack(*blobLoc, NamedBy::plaintext, buffers, opDelegate);
    if (valid) return blobLoc;
    TRY(checkWasMade(valid.error(), opDelegate));
    LOG_INFO("replacing invalid tree {}: {}", blobLoc->description(), valid.error());
    if (const auto marked = index_.setValidForTreeWithBlobLoc(false, *blobLoc); !marked)
      LOG_ERROR("error setting tree valid=false: {}", marked.error());
    break;
  }
  return std::nullopt;
}

// --- Records ---

Result<> BackupSetWriter::putBackupRecord(const BackupRecord& record, const UploadOptions& options) {
  PackSetWriter& own = *TRY(packSetWriter(record.backupFolderUUID));
  // What a record reaches may lie in any folder's packs, since each content is stored once.
  for (auto& [uuid, folder] : packSetWritersByBackupFolderUUID_)
    if (&folder != &own) TRY(folder.commitPackFiles(options));
  TRY(own.commitPackFiles(options));
  TRY(index_.makeDurable());

  Bytes object = TRY(LZ4Compressor::lz4Deflate(bytesOf(json::write(record.toJSON()))));
  if (encryptor_) object = TRY(encryptor_->encrypt(object, true));
  const std::string relativePath = record.relativePath();
  TRY(index_.backupRecordWillBeStored(record));
  const Item item = TRY(slfs_.createFile(object, relativePath, {}, options.lockUntil(), nullptr, options.opDelegate));
  TRY(index_.backupRecordIsStored(relativePath, item.checksum));
  CachedFile(slfs_, planUUID_, relativePath).keepCopy(object);
  return {};
}

}  // namespace kiv
