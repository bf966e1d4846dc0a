#include "backupset/read/CachedFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "platform/FileStatus.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "CachedFileErrorDomain";
constexpr uint64_t kLeastRoom = 300'000'000;

std::string backupsCacheDir() {
  return KivAgentConstants::shared().applicationSupportDir + "/cache.noindex/backups";
}

// Packs lie in two levels of directories, as in earlier releases.
std::string pathOfVersion5Pack(int64_t storageLocationDbId, const std::string& relativePath) {
  const std::string name = lastPathComponent(relativePath);
  return fmt::format("{}/cache.noindex/storageLocations/{}/kiv5/packsets/{}/{}/{}",
                     KivAgentConstants::shared().applicationSupportDir, storageLocationDbId,
                     lastPathComponent(stringByDeletingLastPathComponent(relativePath)), name.substr(0, 2),
                     name.substr(2));
}

// The clean-up goes by access times, which many systems don't keep. Once a day is enough for it.
void touchAccessTime(int file, const struct stat& status, const std::string& path) {
  if (status.st_atim.tv_sec > time(nullptr) - 86'400) return;
  const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_NOW}, {.tv_sec = 0, .tv_nsec = UTIME_OMIT}};
  if (::futimens(file, times) != 0) LOG_DEBUG("failed to update access time of {}: {}", path, ::strerrordesc_np(errno));
}

}  // namespace

CachedFile::CachedFile(const StorageLocationFS& slfs, const std::string& backupSetUUID, std::string relativePath,
                       DidFetch didFetch)
    : slfs_(slfs), relativePath_(std::move(relativePath)), didFetch_(std::move(didFetch)) {
  const std::string inCache = fmt::format("{}/files{}", backupSetUUID, relativePath_);
  if (!StorageLocationFS::checkRelativePath(inCache)) return;  // the storage location refuses it, too
  if (isPackOfVersion5(relativePath_)) {
    copyPath_ = pathOfVersion5Pack(slfs.storageLocationId(), relativePath_);
    return;
  }
  copyPath_ = fmt::format("{}/{}", backupsCacheDirForStorageLocationDbId(slfs.storageLocationId()), inCache);
  earlierCopyPath_ = fmt::format("{}/{}", backupsCacheDir(), inCache);
}

// --- Reading ---

Result<> CachedFile::Content::readExactly(uint64_t offset, ByteSpan into) const {
  if (offset > length_ || into.size() > length_ - offset)
    return fail(kErrorDomain, -1, fmt::format("{} bytes at {} in a file of {}", into.size(), offset, length_));
  if (!copy_) {
    std::copy_n(bytes_.begin() + static_cast<ptrdiff_t>(offset), into.size(), into.begin());
    return {};
  }
  while (!into.empty()) {
    const ssize_t count =
        TEMP_FAILURE_RETRY(::pread(copy_.get(), into.data(), into.size(), static_cast<off_t>(offset)));
    if (count < 0) return fail(posixError(errno, "failed to read cached file"));
    if (count == 0) return fail(kErrorDomain, -1, "cached file has become shorter");
    into = into.subspan(static_cast<size_t>(count));
    offset += static_cast<uint64_t>(count);
  }
  return {};
}

Result<Bytes> CachedFile::Content::all() const {
  Bytes bytes(length_);
  TRY(readExactly(0, bytes));
  return bytes;
}

std::shared_ptr<CachedFile::Content> CachedFile::openCopy() const {
  auto content = std::make_shared<Content>();
  content->copy_ = Descriptor(::open(copyPath_.c_str(), O_RDONLY | O_CLOEXEC));
  struct stat status;
  if (!content->copy_ || ::fstat(content->copy_.get(), &status) != 0) return nullptr;
  touchAccessTime(content->copy_.get(), status, copyPath_);
  content->length_ = static_cast<uint64_t>(status.st_size);
  return content;
}

bool CachedFile::takeEarlierCopy() const {
  if (::access(earlierCopyPath_.c_str(), F_OK) != 0) return false;
  LOG_DEBUG("moving Kiv 6 cache file {} to Kiv 7 location", earlierCopyPath_);
  if (ensureParentPathExists(copyPath_) && ::rename(earlierCopyPath_.c_str(), copyPath_.c_str()) == 0) return true;
  LOG_ERROR("failed to move Kiv 6 cache file to Kiv 7 location: {}", copyPath_);
  return false;
}

Result<std::shared_ptr<const CachedFile::Content>> CachedFile::open(const Content* useless, OpDelegate* opDelegate) {
  std::unique_lock lock(mutex_);
  if (content_ && content_.get() != useless) return content_;
  if (!useless) {
    content_ = openCopy();
    if (!content_ && takeEarlierCopy()) content_ = openCopy();
    if (content_) return content_;
    LOG_DEBUG("cached file does not exist: {}", copyPath_);
  }

  const auto start = DBLStats::start();
  Bytes bytes = TRY(fetch(opDelegate));
  const uint64_t length = bytes.size();
  auto content = openCopy();
  if (!content || content->length_ != length) {
    content = std::make_shared<Content>();
    content->bytes_ = std::move(bytes);
    content->length_ = length;
  }
  content->fetched_ = true;
  content_ = content;
  lock.unlock();
  if (didFetch_) didFetch_(length, start);
  return content;
}

void CachedFile::logDamage(const Error& error) const {
  LOG_WARN("cached file {} is of no use, fetching it again: {}", copyPath_, error);
}

Result<Bytes> CachedFile::fetch(OpDelegate* opDelegate) {
  LOG_DEBUG("reading from storage location {}", relativePath_);
  auto bytes = slfs_.contentsOfFileAtRelativePath(relativePath_, nullptr, opDelegate);
  if (bytes)
    keepCopy(*bytes);
  else if (!bytes.error().isNotFound() && bytes.error().code() != code::kArchived)  // an archived file is tried again
    LOG_ERROR("failed to read from storage location {}: {}", relativePath_, bytes.error());
  return bytes;
}

// --- Writing ---

Result<> CachedFile::writeData(ByteView data, std::optional<Date> lockUntil, OpDelegate* opDelegate) {
  const auto created = slfs_.createFile(data, relativePath_, {}, lockUntil, nullptr, opDelegate);
  if (!created) {
    LOG_ERROR("failed to create storage location file {}: {}", relativePath_, created.error());
    return fail(created.error());
  }
  keepCopy(data);
  return {};
}

bool CachedFile::removePacksIfFull() const {
  constexpr std::string_view kPacks = "/blobpacks";
  const size_t packs = copyPath_.find(kPacks);
  if (packs == copyPath_.npos) return false;
  if (freeBytesAtPath(backupsCacheDir()).value_or(kLeastRoom) >= kLeastRoom) return false;
  if (const auto removed = removeCacheDirAtPath(copyPath_.substr(0, packs + kPacks.size())); !removed)
    LOG_ERROR("failed to make room for restored files: {}", removed.error());
  return true;
}

void CachedFile::keepCopy(ByteView data) {
  if (copyPath_.empty() || removePacksIfFull()) return;
  auto kept = ensureParentPathExists(copyPath_);
  if (kept) kept = writeCopyAtomically(copyPath_, data, 0600);
  if (kept) return;
  LOG_ERROR("failed to write local file {}: {}", copyPath_, kept.error());
  removeCachedFile();  // an earlier copy would now be wrong
}

void CachedFile::removeCachedFile() {
  if (::unlink(copyPath_.c_str()) == 0)
    LOG_DEBUG("deleted cached file {}", copyPath_);
  else if (errno != ENOENT)
    LOG_ERROR("failed to delete cached file {}: {}", copyPath_, ::strerrordesc_np(errno));
}

// --- Directories ---

std::string CachedFile::backupsCacheDirForStorageLocationDbId(int64_t storageLocationDbId) {
  return fmt::format("{}/{}", backupsCacheDir(), storageLocationDbId);
}

std::string CachedFile::cacheDirForStorageLocationDbId(int64_t storageLocationDbId, std::string_view backupSetUUID) {
  return fmt::format("{}/{}", backupsCacheDirForStorageLocationDbId(storageLocationDbId), backupSetUUID);
}

Result<> CachedFile::removeCacheDirForStorageLocationDbId(int64_t storageLocationDbId, std::string_view backupSetUUID) {
  // An empty text would name the caches of all sets.
  if (!BackupSetPaths::isBackupSetUUID(backupSetUUID))
    return fail(kErrorDomain, -1, fmt::format("not the UUID of a backup set: {:?}", backupSetUUID));
  return removeCacheDirAtPath(cacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID));
}

Result<> CachedFile::removeBackupsCacheDirForStorageLocationDbId(int64_t storageLocationDbId) {
  return removeCacheDirAtPath(backupsCacheDirForStorageLocationDbId(storageLocationDbId));
}

Result<> CachedFile::removeCacheDirAtPath(const std::string& path, const std::string& keptFile) {
  if (!keptFile.empty() && ::access((path + keptFile).c_str(), F_OK) == 0) {
    for (const std::string& name : TRY(contentsOfDirectory(path))) {
      const std::string item = "/" + name;
      if (item == keptFile) continue;
      TRY(removeCacheDirAtPath(path + item, keptFile.starts_with(item + "/") ? keptFile.substr(item.size()) : ""));
    }
    return {};
  }
  LOG_DEBUG("clearing cache directory {}", path);
  const auto aside = TRY(moveCacheDirAside(path));
  if (!aside) return {};
  std::error_code error;
  std::filesystem::remove_all(*aside, error);
  if (!error) return {};
  errno = error.value();
  return callFailed("remove", *aside, "error deleting cache data " + *aside);
}

Result<std::optional<std::string>> CachedFile::moveCacheDirAside(const std::string& path) {
  const std::string aside = path + stringWithRandomUUID();
  if (::rename(path.c_str(), aside.c_str()) == 0) return aside;
  if (errno == ENOENT) return std::nullopt;
  return callFailed("rename", path, fmt::format("error renaming {} to {}", path, aside));
}

}  // namespace kiv
