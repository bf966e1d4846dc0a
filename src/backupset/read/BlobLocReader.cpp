#include "backupset/read/BlobLocReader.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/KivAgentConstants.h"
#include "core/io/FDOutputStream.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

namespace {

// Enough for the workers of a job, who mostly read what was backed up together.
constexpr size_t kOpenPacks = 16;

// Opens a directory that only this user can enter. Other users may be able to write in its parent.
Result<Descriptor> openPrivateDirectory(int parent, const char* name) {
  ::mkdirat(parent, name, 0700);
  Descriptor directory(::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!directory || ::fstat(directory.get(), &status) != 0) return fail(posixError(errno, name));
  if (status.st_uid != ::geteuid() || (status.st_mode & 0777) != 0700)
    return fail(BlobLocReader::errorDomain, -1, fmt::format("{} is not a private directory of this user", name));
  return directory;
}

Result<> writeCorruptObject(const std::string& blobIdentifier, ByteView object) {
  const std::string temporary = KivAgentConstants::shared().root + "/tmp";
  TRY(ensureDirectoryExists(temporary));
  const Descriptor parent(::open(temporary.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  const Descriptor kiv = TRY(openPrivateDirectory(parent.get(), "Kiv"));
  const Descriptor directory = TRY(openPrivateDirectory(kiv.get(), "corruptObjects"));
  // A few are enough: /tmp may lie in memory, and a damaged disk has thousands.
  if (TRY(contentsOfDirectory(heldPath(directory.get()))).size() >= 5)
    return fail(BlobLocReader::errorDomain, -1, "there are enough others");
  const Descriptor file(
      ::openat(directory.get(), blobIdentifier.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file) return fail(posixError(errno, blobIdentifier));
  return FDOutputStream(file.get()).writeFully(object);
}

// Keeps a damaged object, for finding out what has damaged it.
void keepCorruptObject(const BlobLoc& blobLoc, ByteView object) {
  const std::string& name = blobLoc.blobIdentifier;
  if (name.empty() || name.find_first_not_of("0123456789abcdefABCDEF") != name.npos) return;
  if (const auto written = writeCorruptObject(name, object); !written)
    LOG_ERROR("error writing corrupt blob to temp file: {}", written.error());
  else
    LOG_INFO("wrote {} to /tmp/Kiv/corruptObjects", blobLoc.description());
}

// Where the object's data begin in the file that the location names. `readPack` reads bytes of that file.
Result<uint64_t> dataOffset(const BlobLoc& blobLoc,
                            const std::function<Result<>(uint64_t offset, ByteSpan into)>& readPack) {
  if (!isInPackOfVersion5(blobLoc)) return blobLoc.offset;
  return dataOffsetOfPackRecord(blobLoc.offset - kPackRecordHeaderLength, blobLoc.length, readPack);
}

}  // namespace

BlobLocReader::BlobLocReader(const StorageLocationFS& slfs, std::string backupSetUUID, const Decryptor* decryptor)
    : slfs_(slfs),
      backupSetUUID_(std::move(backupSetUUID)),
      blobPacks_(slfs, backupSetUUID_, BackupSetPaths(backupSetUUID_).blobPacks()),
      blobReader_(decryptor) {}

Result<ByteView> BlobLocReader::readBlob(const BlobLoc& blobLoc, BufferSet& buffers, DataTransferDelegate* dtd,
                                         OpDelegate* opDelegate) {
  // Restored files need room also while nothing is copied.
  if (slfs_.cachesPacksLocally()) blobPacks_.removePacksIfFull();
  return read(blobLoc, buffers, dtd, opDelegate, [](ByteView plaintext) -> Result<ByteView> { return plaintext; });
}

Result<Tree> BlobLocReader::treeWithBlobLoc(const BlobLoc& blobLoc, BufferSet& buffers, OpDelegate* opDelegate) {
  DBLStats* const stats = loaderStats_;
  const auto start = stats ? DBLStats::start() : DBLStats::Start();
  auto tree = read(blobLoc, buffers, nullptr, opDelegate, Tree::decode);
  if (!tree) LOG_ERROR("error reading tree {}: {}", blobLoc.description(), tree.error());
  if (stats) stats->recordBucket(DBLStats::kTreeRead, start);
  return tree;
}

template <class Use>
std::invoke_result_t<Use, ByteView> BlobLocReader::read(const BlobLoc& blobLoc, BufferSet& buffers,
                                                        DataTransferDelegate* dtd, OpDelegate* opDelegate, Use use) {
  using Value = std::invoke_result_t<Use, ByteView>;
  TRY(shouldContinue(opDelegate));
  Buffer& stored = buffers.encryptedCompressedBuffer;
  TRY(stored.growToAtLeast(blobLoc.length));

  const auto useStored = [&]() -> Value {
    const ByteView plaintext = TRY(decodeBlob(blobLoc, blobLoc.length, buffers));
    return use(plaintext);
  };
  const auto readAndUse = [&]() -> Value {
    if (blobLoc.isPacked && !blobLoc.isLargePack && slfs_.cachesPacksLocally())
      return pack(*blobLoc.relativePath)->read(opDelegate, [&](const CachedFile::Content& content) -> Value {
        const auto readPack = [&](uint64_t at, ByteSpan into) { return content.readExactly(at, into); };
        const uint64_t offset = TRY(dataOffset(blobLoc, readPack));
        TRY(readPack(offset, stored.span().first(blobLoc.length)));
        return useStored();
      });
    TRY(readFromStorage(blobLoc, stored, dtd, opDelegate));
    return useStored();
  };

  auto result = readAndUse();
  if (!result && result.error().isErrorWithDomain(Decryptor::errorDomain, code::kDamaged))
    keepCorruptObject(blobLoc, stored.first(blobLoc.length));
  return result;
}

Result<> BlobLocReader::readFromStorage(const BlobLoc& blobLoc, Buffer& into, DataTransferDelegate* dtd,
                                        OpDelegate* opDelegate) {
  const uint64_t offset = TRY(dataOffset(blobLoc, [&](uint64_t at, ByteSpan part) -> Result<> {
    const ByteRange range{at, part.size()};
    if (TRY(slfs_.readContentsOfRange(range, *blobLoc.relativePath, part, dtd, opDelegate)) == part.size()) return {};
    return fail(errorDomain, code::kDamaged, fmt::format("{} ends before {}", *blobLoc.relativePath, at + part.size()));
  }));
  // Object stores are asked for a standalone object as a whole.
  std::optional<ByteRange> range = ByteRange{offset, blobLoc.length};
  if (!blobLoc.isPacked && blobLoc.offset == 0 && !slfs_.provider().isFolder) range.reset();

  const uint64_t count = TRY(slfs_.readContentsOfRange(range, *blobLoc.relativePath, into.span(), dtd, opDelegate));
  if (count < blobLoc.length)
    return fail(errorDomain, code::kDamaged,
                fmt::format("expected {} bytes but got {} bytes: {}", blobLoc.length, count, *blobLoc.relativePath));
  if (count > blobLoc.length)
    LOG_WARN("expected {} bytes but got {} -- ignoring extra bytes: {}", blobLoc.length, count, *blobLoc.relativePath);
  return {};
}

std::shared_ptr<CachedFile> BlobLocReader::pack(const std::string& relativePath) {
  const std::lock_guard lock(mutex_);
  auto found = std::ranges::find(packs_, relativePath, &CachedFile::relativePath);
  if (found == packs_.end()) {
    // A pack in use stays open, so that a second reader waits for its download instead of starting another.
    const auto isIdle = [](const auto& pack) { return pack.use_count() == 1; };
    if (packs_.size() >= kOpenPacks)
      if (const auto oldest = std::find_if(packs_.rbegin(), packs_.rend(), isIdle); oldest != packs_.rend())
        packs_.erase(std::prev(oldest.base()));
    auto didFetch = [this](uint64_t length, DBLStats::Start start) {
      if (DBLStats* stats = loaderStats_) {
        stats->recordBucket(DBLStats::kPackDownload, start);
        stats->addBytes(length, DBLStats::kPackDownload);
      }
    };
    packs_.push_back(std::make_shared<CachedFile>(slfs_, backupSetUUID_, relativePath, std::move(didFetch)));
    found = std::prev(packs_.end());
  }
  std::rotate(packs_.begin(), found, std::next(found));  // newest first
  return packs_.front();
}

}  // namespace kiv
