#include "storage/local/LocalItemFS.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "core/base/Text.h"
#include "core/crypto/Random.h"
#include "core/io/BufferedInputStream.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "platform/FileACL.h"
#include "storage/LongestObject.h"

namespace kiv {

namespace {

bool isMissing(const Error& error) {
  return error.isErrorWithDomain(kPosixErrorDomain, posix::kENOENT);
}

// Security software refuses some calls for a moment.
template <class Call>
std::invoke_result_t<Call> withEPERMRetry(std::string_view name, const std::string& path, Call call) {
  constexpr int kAttempts = 3;
  for (int attempt = 1;; attempt++) {
    auto result = call();
    const bool refused = !result && result.error().isErrorWithDomain(kPosixErrorDomain, posix::kEPERM);
    if (result && attempt > 1) LOG_INFO("{}({}): EPERM resolved on attempt {}", name, path, attempt);
    if (!refused || attempt == kAttempts) return result;
    LOG_DETAIL("{}({}): EPERM (attempt {}/{}), retrying", name, path, attempt, kAttempts);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
  }
}

}  // namespace

std::optional<LocalItemFS::FileSystem> LocalItemFS::fileSystemOf(const std::string& directory) {
  const std::string inside = directory + "/.";  // mounts a disk that is only mounted when used
  struct stat status;
  struct statvfs fileSystem;
  if (::stat(inside.c_str(), &status) != 0 || ::statvfs(inside.c_str(), &fileSystem) != 0) return std::nullopt;
  return FileSystem{status.st_dev, fileSystem.f_fsid};
}

Item itemWithStatus(std::string name, const FileStatus& status) {
  Item item{.name = std::move(name), .isDirectory = status.isDirectory()};
  if (!item.isDirectory) {
    item.fileSize = status.size;
    item.fileLastModified = dateFromTimespec(status.modificationTime);
  }
  return item;
}

LocalItemFS::LocalItemFS(std::string mountPoint, std::string_view folder, std::string_view tempRelativePath)
    : mountPoint_(std::move(mountPoint)),
      folder_(stringByAppendingPathComponent("", folder)),
      tempDir_(stringByAppendingPathComponent(folder_, tempRelativePath)),
      volume_(fileSystemOf(mountPoint_)),
      folderVolume_(fileSystemOf(folder_)),
      disk_(diskAt(mountPoint_)) {}

Result<> LocalItemFS::checkMounted() const {
  if (mountPoint_.empty()) return {};
  const auto volume = fileSystemOf(mountPoint_);
  if (!volume) return fail(kErrorDomain, code::kNotMounted, fmt::format("mount point {} does not exist", mountPoint_));
  if (volume != volume_)
    return fail(kErrorDomain, code::kNotMounted, fmt::format("the volume at {} was unmounted", mountPoint_));
  if (!folderVolume_) return {};
  const auto folderVolume = fileSystemOf(folder_);
  if (!folderVolume)
    return fail(kErrorDomain, code::kNotMounted, fmt::format("the folder {} was moved or removed", folder_));
  if (folderVolume != folderVolume_)
    return fail(kErrorDomain, code::kNotMounted, fmt::format("another volume was mounted at {}", folder_));
  return {};
}

Result<> LocalItemFS::checkDisk() const {
  TRY(checkMounted());
  if (!wasPulledOut(disk_.get())) return {};
  return fail(kErrorDomain, code::kNotMounted, fmt::format("the disk at {} was pulled out or has failed", mountPoint_));
}

Result<LocalItemFS::Place> LocalItemFS::placeOf(const std::string& item) const {
  const std::string start = slashed(folder_), path = stringByAppendingPathComponent("", item);  // with single slashes
  if (folder_.empty() || !path.starts_with(start) || path == start) return Place{.path = path};
  constexpr int kStep = O_PATH | O_DIRECTORY | O_CLOEXEC;
  Descriptor directory(::open(folder_.c_str(), kStep));
  size_t next = start.size();
  for (size_t end; directory && (end = path.find('/', next)) != path.npos; next = end + 1)
    directory = Descriptor(::openat(directory.get(), path.substr(next, end - next).c_str(), kStep | O_NOFOLLOW));
  if (!directory) return fail(posixError(errno, "failed to open the directory of " + path));
  std::string place = fmt::format("{}/{}", heldPath(directory.get()), path.substr(next));
  return Place{.directory = std::move(directory), .path = std::move(place), .flags = O_NOFOLLOW};
}

Result<Descriptor> LocalItemFS::open(const std::string& path, int flags) const {
  const Place place = TRY(placeOf(path));
  Descriptor item(::open(place.path.c_str(), flags | place.flags | O_CLOEXEC));
  if (!item) return fail(posixError(errno, "failed to open " + path));
  return item;
}

Result<Descriptor> LocalItemFS::openForReading(const std::string& path) const {
  const auto item = open(path, O_PATH);
  if (!item && isMissing(item.error())) {
    TRY(checkDisk());
    return fail(kErrorDomain, code::kNotFound, "not found: " + path);
  }
  if (!item) return fail(item.error());
  // Opening a pipe would wait for its writer.
  const FileStatus status = TRY(FileStatus::ofDescriptor(item->get()));
  if (!status.isRegularFile()) return fail(kErrorDomain, -1, path + " is not a regular file");
  return withEPERMRetry("open", path, [&]() -> Result<Descriptor> {
    const std::string self = heldPath(item->get());
    Descriptor file(static_cast<int>(TEMP_FAILURE_RETRY(::open(self.c_str(), O_RDONLY | O_CLOEXEC))));
    if (!file) return fail(posixError(errno, "failed to open " + path));
    return file;
  });
}

// --- Objects ---

Result<ItemsByName> LocalItemFS::itemsByNameInDirectory(const std::string& path, bool includeDeletedItems,
                                                        OpDelegate* opDelegate) {
  TRY(refuseDeletedItems(includeDeletedItems));
  TRY(shouldContinue(opDelegate));
  ItemsByName items;
  const auto directory = open(path, O_RDONLY | O_DIRECTORY);
  if (!directory && isMissing(directory.error())) {
    TRY(checkDisk());
    return items;
  }
  if (!directory && directory.error().code() == posix::kENOTDIR)
    return fail(kErrorDomain, -1, path + " exists and is not a directory");
  if (!directory) return fail(directory.error());
  const auto named = [&](const Error& error) {
    return error.errorWithModifiedDescription(fmt::format("{}: {}", path, error.description()));
  };
  const auto names = contentsOfDirectory(heldPath(directory->get()));
  if (!names) return fail(named(names.error()));
  for (const auto& name : *names) {
    const auto status = FileStatus::ofItem(directory->get(), name);
    if (!status && isMissing(status.error())) continue;  // removed since
    if (!status) return fail(named(status.error()));
    items.emplace(name, itemWithStatus(name, *status));
  }
  // An unmounted volume leaves an empty mount point. The temp directory is mostly empty, which must not wake the disk.
  if (items.empty()) TRY(path == tempDir_ ? checkMounted() : checkDisk());
  return items;
}

Result<Item> LocalItemFS::itemAtPath(const std::string& path, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  const auto place = placeOf(path);
  const auto status = place ? FileStatus::ofPath(place->path) : fail(place.error());
  if (status) return itemWithStatus(lastPathComponent(path), *status);
  if (!isMissing(status.error())) return fail(status.error());
  TRY(checkDisk());
  return fail(kErrorDomain, code::kNotFound, "not found: " + path);
}

Result<Bytes> LocalItemFS::contentsOfFileAtPath(const std::string& path, bool, DataTransferDelegate*,
                                                OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  Descriptor file = TRY(openForReading(path));
  const FileStatus status = TRY(FileStatus::ofDescriptor(file.get()));
  TRY(checkObjectLength(status.size, path));
  return FDInputStream(std::move(file), path).slurp(status.size);
}

Result<uint64_t> LocalItemFS::readContentsOfRange(std::optional<ByteRange> range, const std::string& path,
                                                  ByteSpan buffer, DataTransferDelegate*, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  Descriptor file = TRY(openForReading(path));
  if (!range) {
    const FileStatus status = TRY(FileStatus::ofDescriptor(file.get()));
    range = ByteRange{0, status.size};
  }
  if (buffer.size() < range->length) return fail(kErrorDomain, -1, "buffer smaller than requested range length");
  FDInputStream stream(std::move(file), path, FDInputStream::Range{range->location, range->length});
  TRY(SimpleBufferedInputStream(stream).readExactly(buffer.first(range->length)));
  return range->length;
}

Result<Item> LocalItemFS::createFile(ByteView contents, const std::string& path, const std::optional<std::string>&,
                                     std::optional<Date>, DataTransferDelegate* dtd, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  if (tempDir_.empty()) return fail(kErrorDomain, -1, "no tempDir set");
  if (contents.size() > 128 && std::ranges::all_of(contents, [](uint8_t byte) { return byte == 0; }))
    return fail(kErrorDomain, -139,
                fmt::format("Encountered {} unexpected null(s) while writing to {}", contents.size(), path));

  TRY(checkMounted());
  auto written = writeAndMove(contents, path);
  if (!written && isMissing(written.error())) {
    // Somebody removed a directory, or the disk is gone.
    TRY(checkMounted());
    {
      const std::lock_guard lock(mutex_);
      directories_.clear();
    }
    written = writeAndMove(contents, path);
  }
  if (!written) TRY(checkDisk());
  TRY(std::move(written));
  if (dtd) TRY(dtd->dataTransferDidUploadBytes(contents.size()));
  return Item{.name = lastPathComponent(path), .fileSize = contents.size(), .fileLastModified = now()};
}

Result<> LocalItemFS::writeAndMove(ByteView contents, const std::string& path) {
  const std::string directory = stringByDeletingLastPathComponent(path);
  {
    const std::lock_guard lock(mutex_);
    TRY(makeDirectory(tempDir_));
    TRY(makeDirectory(directory));
  }
  const std::string temporary = tempDir_ + "/" + stringWithRandomUUID();
  const Place from = TRY(placeOf(temporary)), to = TRY(placeOf(path));
  Descriptor file(::open(from.path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  if (!file) return callFailed("open", temporary, "failed to open " + temporary);

  FileStatus own;
  Descriptor held;  // so that no other file gets its inode number before the two are compared
  const auto fillAndMove = [&]() -> Result<> {
    TRY(checkMounted());  // the open directories of the places keep their volume from being unmounted until the end
    TRY(FDOutputStream(file.get()).writeFully(contents));
    TRY(syncToDisk(file.get(), temporary));
    ::posix_fadvise(file.get(), 0, 0, POSIX_FADV_DONTNEED);  // whoever reads it learns what the disk has
    own = TRY(FileStatus::ofDescriptor(file.get()));
    if (own.size != contents.size())
      return fail(kErrorDomain, -1,
                  fmt::format("wrote {} bytes to {} but on-disk size is {}", contents.size(), temporary, own.size));
    held = Descriptor(::open(heldPath(file.get()).c_str(), O_PATH | O_CLOEXEC));
    // Some network file systems send the data only now, and some can't rename or remove an open file.
    if (::close(file.release()) != 0) return callFailed("close", temporary, "failed to write " + temporary);
    if (::rename(from.path.c_str(), to.path.c_str()) != 0)
      return callFailed("rename", path, fmt::format("error renaming {} to {}", temporary, path));
    return {};
  };
  if (auto moved = fillAndMove(); !moved) {
    file.reset();
    held.reset();
    ::unlink(from.path.c_str());
    return moved;
  }

  // Some file systems report success although the file isn't complete. A file that another writer has put here since is
  // not ours to check.
  const FileStatus found = TRY(FileStatus::ofPath(to.path));
  if (found.ino == own.ino && found.dev == own.dev && found.size != contents.size()) {
    ::unlink(to.path.c_str());
    return fail(kErrorDomain, -1,
                fmt::format("rename to {} reported success but on-disk size is {} (expected {})", path, found.size,
                            contents.size()));
  }
  return syncDirectory(directory);
}

// Called with the lock held, so that nobody writes into a new directory before it is durable.
Result<> LocalItemFS::makeDirectory(const std::string& path) {
  if (path.empty() || path == mountPoint_ || directories_.contains(path)) return {};
  const std::string parent = stringByDeletingLastPathComponent(path);
  const mode_t mode = parent == folder_ && ::geteuid() == 0 ? 0700 : 0777;
  const auto make = [&]() -> Result<> {
    const Place place = TRY(placeOf(path));
    TRY(checkMounted());  // otherwise the place may be in the empty mount point
    if (::mkdir(place.path.c_str(), mode) == 0) return {};
    return fail(posixError(errno, "failed to make directory " + path));
  };
  auto made = make();
  if (!made && isMissing(made.error())) {
    TRY(makeDirectory(parent));
    made = make();
  }
  if (made)
    TRY(syncDirectory(parent));
  else if (made.error().code() != posix::kEEXIST)
    return made;
  else if (!open(path, O_PATH | O_DIRECTORY))
    return fail(kErrorDomain, -1, fmt::format("failed to create directory {}: it exists and is not a directory", path));
  directories_.insert(path);
  return {};
}

Result<> LocalItemFS::removeFileAtPath(const std::string& path, const std::optional<std::string>&,
                                       OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  return remove(path, ::unlink);
}

Result<> LocalItemFS::removeDirectoryAtPath(const std::string& path, OpDelegate* opDelegate) {
  TRY(shouldContinue(opDelegate));
  return remove(path, ::rmdir);
}

Result<> LocalItemFS::remove(const std::string& path, int (*call)(const char*)) const {
  TRY(checkMounted());  // another disk may hold a copy of the same objects
  const auto place = placeOf(path);
  // Removals must be durable: a backup record that came back after its data had been removed could not be restored.
  if (place && call(place->path.c_str()) == 0) return syncDirectory(stringByDeletingLastPathComponent(path));
  const Error error = place ? posixError(errno, "failed to remove " + path) : place.error();
  if (!isMissing(error)) return fail(error);
  return checkDisk();
}

Result<uint64_t> LocalItemFS::freeBytesAtPath(const std::string& path) {
  return kiv::freeBytesAtPath(path);
}

// --- A user's own files ---

Result<std::vector<std::string>> LocalItemFS::itemNamesInDirectory(const std::string& path) {
  auto names = withEPERMRetry("itemNamesInDirectory", path, [&] { return contentsOfDirectory(path); });
  if (names) return names;
  // The error is shown beside the path, so it says only the reason.
  const std::string& text = names.error().description();
  return fail(names.error().errorWithModifiedDescription("Failed to get contents of directory" +
                                                         text.substr(text.rfind(": "))));
}

Result<FileStatus> LocalItemFS::lstatPath(const std::string& path) {
  return withEPERMRetry("lstat", path, [&] { return FileStatus::ofPath(path); });
}

Result<std::optional<std::string>> LocalItemFS::aclTextForPath(const std::string& path) {
  return withEPERMRetry("aclText", path, [&] { return FileACL::aclTextForPath(path); });
}

Result<XattrSet> LocalItemFS::xattrSetForPath(const std::string& path) {
  return withEPERMRetry("xattrSet", path, [&] { return XattrSet::fromPath(path); });
}

Result<std::string> LocalItemFS::readlinkAtPath(const std::string& path) {
  return withEPERMRetry("readlink", path, [&]() -> Result<std::string> {
    char target[PATH_MAX];
    const ssize_t length = ::readlink(path.c_str(), target, sizeof target);
    if (length < 0) return fail(posixError(errno, "Failed to read link " + path));
    return std::string(target, static_cast<size_t>(length));
  });
}

Result<std::unique_ptr<InputStream>> LocalItemFS::openPath(const std::string& path) {
  auto file = openForReading(path);
  if (!file) {
    LOG_ERROR("open({}): {}", path, file.error());
    return fail(file.error());
  }
  return std::make_unique<FDInputStream>(*std::move(file), path);
}

}  // namespace kiv
