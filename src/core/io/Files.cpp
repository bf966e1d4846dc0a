#include "core/io/Files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <chrono>
#include <memory>
#include <thread>

#include "core/base/Text.h"
#include "core/io/FDInputStream.h"
#include "core/io/FDOutputStream.h"
#include "core/io/SystemCall.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "NSFileManagerExtraErrorDomain";

std::string parentOf(const std::string& path) {
  const std::string parent = stringByDeletingLastPathComponent(path);
  return parent.empty() ? "." : parent;
}

Result<> renameFile(const std::string& from, const std::string& to) {
  constexpr int kAttempts = 5;
  for (int attempt = 1; ::rename(from.c_str(), to.c_str()) != 0; attempt++) {
    if (errno != EBUSY || attempt == kAttempts)
      return callFailed("rename", from + ", " + to, fmt::format("failed to rename {} to {}", from, to));
    LOG_DETAIL("rename {} to {} returned EBUSY; trying again after short wait", from, to);
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
  return {};
}

// `write` fills the new file.
template <class Write>
Result<> replaceFile(const std::string& path, mode_t mode, std::optional<Owner> owner, bool durable, Write write) {
  const std::string directory = parentOf(path);
  std::string temporary = fmt::format("{}/{}XXXXXX", directory, kTemporaryPrefix);
  const Descriptor file(::mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) return callFailed("mkstemp", temporary, "failed to make temp file with template " + temporary);

  auto fillAndRename = [&]() -> Result<> {
    // The mode last: changing the owner clears some of its bits.
    if (owner && ::fchown(file.get(), owner->uid, owner->gid) != 0)
      return callFailed("fchown", temporary, "failed to change ownership of " + temporary);
    if (::fchmod(file.get(), mode) != 0)
      return callFailed("fchmod", temporary, "failed to change mode of " + temporary);
    TRY(write(file.get()));
    if (durable) TRY(syncToDisk(file.get(), temporary));
    return renameFile(temporary, path);
  };
  if (auto result = fillAndRename(); !result) {
    LOG_ERROR("error transferring bytes to {}: {}", path, result.error());
    ::unlink(temporary.c_str());
    return result;
  }
  return durable ? syncDirectory(directory) : Result<>();
}

// True for a directory, false where nothing is.
Result<bool> directoryExists(const std::string& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) {
    if (errno == ENOENT) return false;
    return callFailed("stat", path, "failed to look at " + path);
  }
  if (!S_ISDIR(status.st_mode)) return fail(kErrorDomain, -1, path + " exists but is not a directory");
  return true;
}

// The desktop mounts volumes below /media/USER or /run/media/USER. Where such a directory is itself a mounted volume,
// what lies in it is that volume's.
bool isForMountPoints(const std::string& directory) {
  if (directory == "/Volumes") return true;
  const std::string above = parentOf(directory);
  if (above != "/media" && above != "/run/media") return false;
  struct stat own, outer;
  return ::stat(directory.c_str(), &own) != 0 || ::stat(above.c_str(), &outer) != 0 || own.st_dev == outer.st_dev;
}

// Through a descriptor: by the time of a second look at the path, the owner of the directory above may have put
// something else there.
void giveDirectoryTo(const std::string& path, Owner owner) {
  const Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory || ::fchown(directory.get(), owner.uid, owner.gid) != 0)
    LOG_ERROR("chown({}) error {}: {}", path, errno, ::strerrordesc_np(errno));
}

}  // namespace

Result<> writeAtomically(const std::string& path, ByteView bytes, mode_t mode, std::optional<Owner> owner) {
  return replaceFile(path, mode, owner, true, [&](int file) { return FDOutputStream(file).writeFully(bytes); });
}

Result<> writeCopyAtomically(const std::string& path, ByteView bytes, mode_t mode) {
  return replaceFile(path, mode, {}, false, [&](int file) { return FDOutputStream(file).writeFully(bytes); });
}

Result<uint64_t> writeAtomically(const std::string& path, InputStream& from, mode_t mode, std::optional<Owner> owner) {
  uint64_t length = 0;
  TRY(replaceFile(path, mode, owner, true, [&](int file) -> Result<> {
    FDOutputStream to(file);
    length = TRY(transfer(from, to));
    return {};
  }));
  return length;
}

Result<uint64_t> transfer(InputStream& from, OutputStream& to) {
  constexpr size_t kBlock = 256 * 1024;
  const auto block = std::make_unique_for_overwrite<uint8_t[]>(kBlock);
  uint64_t length = 0;
  while (const size_t count = TRY(from.read({block.get(), kBlock}))) {
    TRY(to.writeFully({block.get(), count}));
    length += count;
  }
  return length;
}

Result<Bytes> contentsOfFile(const std::string& path) {
  Descriptor file(static_cast<int>(TEMP_FAILURE_RETRY(::open(path.c_str(), O_RDONLY | O_CLOEXEC))));
  if (!file && errno == ENOENT) return fail(Error(kErrorDomain, -2, path + " not found").with("path", path));
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return callFailed("open", path, "failed to open " + path);
  return FDInputStream(std::move(file), path).slurp(static_cast<size_t>(status.st_size));
}

Result<std::vector<std::string>> contentsOfDirectory(const std::string& path) {
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(::opendir(path.c_str()), ::closedir);
  std::vector<std::string> names;
  while (directory) {
    errno = 0;
    const dirent* entry = ::readdir(directory.get());
    if (!entry && errno == 0) return names;
    if (!entry) break;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return fail(posixError(errno, "failed to list " + path));
}

Result<> ensureDirectoryExists(const std::string& path, std::optional<Owner> owner) {
  if (TRY(directoryExists(path))) return {};
  const std::string parent = parentOf(path);
  if (isForMountPoints(parent))
    return fail(kErrorDomain, -35, fmt::format("Cannot create directory {}; must be mounted", path));
  TRY(ensureDirectoryExists(parent, owner));
  if (::mkdir(path.c_str(), 0777) != 0) {
    const int number = errno;
    if (number == EEXIST && TRY(directoryExists(path))) return {};  // another thread was faster
    errno = number;
    return callFailed("mkdir", path, "failed to make directory " + path);
  }
  if (owner) giveDirectoryTo(path, *owner);
  return {};
}

Result<> ensureParentPathExists(const std::string& path, std::optional<Owner> owner) {
  return ensureDirectoryExists(parentOf(path), owner);
}

Result<std::string> createUniqueTempDirectory(std::string pathTemplate) {
  if (!::mkdtemp(pathTemplate.data()))
    return callFailed("mkdtemp", pathTemplate, "failed to make temporary directory with template " + pathTemplate);
  return pathTemplate;
}

Result<> touchFile(const std::string& path) {
  if (::utimensat(AT_FDCWD, path.c_str(), nullptr, 0) == 0) return {};
  if (errno != ENOENT) return callFailed("utimes", path, "failed to change timestamps of " + path);
  if (!Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0660)))
    return callFailed("open", path, "failed to open " + path);
  return {};
}

Result<> syncToDisk(int descriptor, const std::string& path) {
  if (::fsync(descriptor) == 0) return {};
  if (errno != EINVAL && errno != ENOTSUP) return callFailed("fsync", path, "fsync(" + path + ")");
  LOG_DEBUG("fsync({}): not supported (errno={})", path, errno);
  return {};
}

Result<> syncDirectory(const std::string& path) {
  const Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory) return callFailed("open", path, "failed to open " + path);
  return syncToDisk(directory.get(), path);
}

}  // namespace kiv
