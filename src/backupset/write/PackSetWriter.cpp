#include "backupset/write/PackSetWriter.h"

#include <algorithm>

#include "backupset/read/CachedFile.h"
#include "backupset/read/DamagedDirectory.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"

namespace kiv {

// By kind. A pack is full when it is longer than this, so it exceeds it by up to one object.
static constexpr std::array<uint64_t, 4> kThresholds = {5'000'000, 40'000'000, 4'000'000, 4'000'000};
static constexpr uint64_t kLongestBlob = 45'000'000;
// The tree of a large folder changes with nearly every backup. In a pack with short trees, which are needed for months,
// each of its versions would stay as long as they do.
static constexpr uint64_t kLongestShortTree = 10'000;

std::optional<Date> UploadOptions::lockUntil() const {
  if (!objectLockDays) return {};
  return addDays(now(), static_cast<double>(*objectLockDays) + static_cast<double>(objectLockUpdateIntervalDays));
}

PackSetWriter::PackSetWriter(const std::string& backupSetUUID, std::string storageClass, const StorageLocationFS& slfs,
                             BackupSetDB& index, MemoryAllowance& memory, UploadTurns& turns)
    : backupSetUUID_(backupSetUUID),
      paths_(backupSetUUID),
      storageClass_(std::move(storageClass)),
      slfs_(slfs),
      index_(index),
      memory_(memory),
      turns_(turns) {}

// --- Adding ---

Result<BlobLoc> PackSetWriter::addLZ4CompressedBlob(ByteView object, bool isLargePackedBlob,
                                                    const std::string& blobIdentifier, const UploadOptions& options) {
  if (object.size() > kLongestBlob)
    return fail("PackSetWriterErrorDomain", -1,
                fmt::format("a blob of {} bytes is too long for a pack", object.size()));
  const Kind kind = isLargePackedBlob ? kLargeBlobs : kBlobs;
  Lock lock(mutex_);
  Pack& pack = *TRY(fillingPack(lock, kind, options));
  BlobLoc blobLoc = addPlace(pack, object.size(), blobIdentifier);
  // From here on others may rely on the blob, so nothing may fail before its bytes are copied.
  TRY(index_.insertPackedBlobLoc(blobLoc, pack.packFileDbId));
  const bool isFull = pack.length > kThresholds[kind];
  if (isFull) seal(kind).isGoingUp = true;  // this call stores the pack, and no other
  // The blob is copied without the lock, so that others need not wait meanwhile.
  ++pack.copying;
  lock.unlock();
  std::copy(object.begin(), object.end(), pack.buffer.bytes() + blobLoc.offset);  // std::ranges::copy goes byte by byte
  lock.lock();
  if (--pack.copying == 0) copied_.notify_all();
  if (isFull) TRY(store(lock, pack, options));
  return blobLoc;
}

Result<BlobLoc> PackSetWriter::addLZ4CompressedTree(const Tree& tree, ByteView object,
                                                    const std::string& blobIdentifier, const UploadOptions& options) {
  auto references = TRY(index_.referencesOfTree(tree, storageClass_));
  Lock lock(mutex_);
  const Kind kind = object.size() > kLongestShortTree ? kLongTrees : kTrees;
  Pack& pack = *TRY(fillingPack(lock, kind, options));
  if (const auto found = pack.treeBlobLocsByBlobIdentifier.find(blobIdentifier);
      found != pack.treeBlobLocsByBlobIdentifier.end())
    return found->second;
  TRY(pack.buffer.growToAtLeast(pack.length + object.size()));
  BlobLoc blobLoc = addPlace(pack, object.size(), blobIdentifier);
  std::copy(object.begin(), object.end(), pack.buffer.bytes() + blobLoc.offset);
  TRY(index_.insertTree(blobLoc, pack.packFileDbId, std::move(references)));
  pack.treeBlobLocsByBlobIdentifier.emplace(blobIdentifier, blobLoc);
  // A tree is of no use before its blobs are stored, so the packs of blobs go up first.
  if (pack.length > kThresholds[kind]) TRY(commit(lock, options));
  return blobLoc;
}

Result<PackSetWriter::Pack*> PackSetWriter::fillingPack(Lock& lock, Kind kind, const UploadOptions& options) {
  while (!filling_[kind]) {
    if (!sealed_.empty() && !memory_.hasRoomForPack()) {
      TRY(advanceOldest(lock, options));
      continue;  // others may have begun the pack meanwhile
    }
    const std::string directory = isOfTrees(kind)       ? paths_.treePacks()
                                  : kind == kLargeBlobs ? paths_.largeBlobPacks()
                                                        : paths_.blobPacks();
    const std::string relativePath = pathOfNewPack(directory, options.opDelegate);
    const int64_t packFileDbId =
        TRY(index_.insertUncommittedPackFileWithRelativePath(relativePath, kind == kLargeBlobs, storageClassOf(kind)));
    auto pack = std::make_unique<Pack>(kind, relativePath, packFileDbId);
    // Blobs are copied without the lock, so the buffer can't move any more.
    if (!isOfTrees(kind)) TRY(pack->buffer.growToAtLeast(kThresholds[kind] + kLongestBlob));
    filling_[kind] = std::move(pack);
  }
  return filling_[kind].get();
}

// Nothing can be stored in a directory where the disk is damaged, so another one is taken.
std::string PackSetWriter::pathOfNewPack(const std::string& directory, OpDelegate* opDelegate) const {
  for (int tries = 1;; ++tries) {
    std::string relativePath = BackupSetPaths::pack(directory, stringWithRandomUUID());
    if (!slfs_.provider().isFolder || tries == 5) return relativePath;
    const auto item = slfs_.itemAtRelativePath(relativePath, opDelegate);
    if (item || !isReadErrorOfDisk(item.error())) return relativePath;
  }
}

BlobLoc PackSetWriter::addPlace(Pack& pack, uint64_t length, const std::string& blobIdentifier) {
  BlobLoc blobLoc{.blobIdentifier = blobIdentifier,
                  .isPacked = true,
                  .isLargePack = pack.kind == kLargeBlobs,
                  .relativePath = pack.relativePath,
                  .offset = pack.length,
                  .length = length};
  pack.length += length;  // the place stays taken, even when the object doesn't get there
  return blobLoc;
}

// --- Storing ---

PackSetWriter::Pack& PackSetWriter::seal(Kind kind) {
  sealed_.push_back(std::move(filling_[kind]));
  sealed_.back()->number = ++sealedCount_;
  memory_.packIsFull(sealed_.back()->length);
  return *sealed_.back();
}

Result<> PackSetWriter::commitPackFiles(const UploadOptions& options) {
  Lock lock(mutex_);
  return commit(lock, options);
}

Result<> PackSetWriter::commit(Lock& lock, const UploadOptions& options) {
  for (const Kind kind : {kBlobs, kLargeBlobs, kTrees, kLongTrees})
    if (filling_[kind]) seal(kind);
  const uint64_t last = sealedCount_;
  while (!sealed_.empty() && sealed_.front()->number <= last) TRY(advanceOldest(lock, options));
  return {};
}

// Stores the oldest sealed pack, or waits when somebody is doing so. The caller has to look again.
Result<> PackSetWriter::advanceOldest(Lock& lock, const UploadOptions& options) {
  Pack& oldest = *sealed_.front();
  if (!oldest.isGoingUp) return store(lock, oldest, options);
  uploadEnded_.wait(lock);
  return {};
}

Result<> PackSetWriter::store(Lock& lock, Pack& pack, const UploadOptions& options) {
  pack.isGoingUp = true;
  copied_.wait(lock, [&] { return pack.copying == 0; });
  lock.unlock();
  auto stored = upload(pack, options);
  if (stored) pack.buffer.release();
  lock.lock();
  pack.isGoingUp = false;
  if (stored) {
    memory_.packIsStored(pack.length);
    std::erase_if(sealed_, [&](const auto& sealed) { return sealed.get() == &pack; });
  }
  uploadEnded_.notify_all();
  return stored;
}

Result<> PackSetWriter::upload(const Pack& pack, const UploadOptions& options) const {
  const ByteView contents = pack.buffer.first(pack.length);
  const std::string& relativePath = *pack.relativePath;
  const auto lockUntil = options.lockUntil();
  LOG_DEBUG("saving pack {}", relativePath);
  TRY(index_.packFileWillBeStored(pack.packFileDbId));
  const auto create = [&] {
    return slfs_.createFile(contents, relativePath, storageClassOf(pack.kind), lockUntil, options.dtd,
                            options.opDelegate);
  };
  const Item item = TRY(pack.kind == kLargeBlobs ? turns_.take(contents.size(), create) : create());
  if (isOfTrees(pack.kind) && slfs_.cachesPacksLocally())
    CachedFile(slfs_, backupSetUUID_, relativePath).keepCopy(contents);
  return index_.commitPackFileWithDbId(pack.packFileDbId, item.fileSize, item.checksum, lockUntil);
}

const std::string& PackSetWriter::storageClassOf(Kind kind) const {
  static const std::string kStandard = "STANDARD";
  return isOfTrees(kind) ? kStandard : storageClass_;
}

bool PackSetWriter::holdsPack(const std::string& relativePath) {
  const auto is = [&](const auto& pack) { return pack && *pack->relativePath == relativePath; };
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(filling_, is) || std::ranges::any_of(sealed_, is);
}

}  // namespace kiv
