#include "core/io/Files.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <ranges>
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

// Changes the owner through a descriptor: when the path is looked up again, the owner of the directory above may have
// put something else there.
void giveDirectoryTo(const std::string& path, Owner owner) {
  const Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory || ::fchown(directory.get(), owner.uid, owner.gid) != 0)
    LOG_ERROR("chown({}) error {}: {}", path, errno, ::strerrordesc_np(errno));
}

std::unexpected<Error> mustBeMounted(const std::string& path) {
  return fail(kErrorDomain, code::kNotMounted, fmt::format("Cannot create directory {}; must be mounted", path));
}

std::optional<uid_t> makerOf(int link) {
  struct stat status;
  struct statvfs volume;
  if (::fstat(link, &status) != 0 || ::fstatvfs(link, &volume) != 0) return std::nullopt;
  if (status.st_uid == 0 && ::geteuid() == 0 && volume.f_flag & ST_NOSUID) return std::nullopt;
  return status.st_uid;
}

// Opens a path, from `item` on if it is relative. `links` counts the links followed so far.
Result<Descriptor> walk(Descriptor item, const std::string& path, const FollowsLinkOf& followsLinkOf, int& links) {
  constexpr int kStep = O_PATH | O_NOFOLLOW | O_CLOEXEC, kMostLinks = 40;
  if (path.starts_with('/')) item = Descriptor(::open("/", kStep));
  for (const auto part : std::views::split(path, '/')) {
    const std::string name(part.begin(), part.end());
    if (name.empty()) continue;
    // O_DIRECTORY makes the system mount a volume that waits for its first use.
    Descriptor next(::openat(item.get(), name.c_str(), kStep | O_DIRECTORY));
    if (!next) next = Descriptor(::openat(item.get(), name.c_str(), kStep));
    if (!next) return fail(posixError(errno, "failed to open " + name));
    char target[PATH_MAX];
    if (const ssize_t length = ::readlinkat(next.get(), "", target, sizeof(target)); length >= 0) {
      const std::string to(target, static_cast<size_t>(length));
      if (!followsLinkOf(makerOf(next.get()))) {
        std::error_code ignored;
        const auto own = std::filesystem::read_symlink(heldPath(next.get()), ignored);
        return fail(kErrorDomain, -1,
                    fmt::format("{} is a link to {}, and another user may have made it. If that is the right place, "
                                "name it instead of the link",
                                own.string(), to));
      }
      if (++links > kMostLinks) return fail(posixError(ELOOP, "failed to open " + name));
      next = TRY(walk(std::move(item), to, followsLinkOf, links));
    }
    item = std::move(next);
  }
  return item;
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
  if (!file && errno == ENOENT)
    return fail(Error(kErrorDomain, code::kNotFound, path + " not found").with("path", path));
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
  if (isForMountPoints(parent)) return mustBeMounted(path);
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

Result<Descriptor> openItem(const std::string& path, const FollowsLinkOf& followsLinkOf) {
  int links = 0;
  return walk(Descriptor(::open(".", O_PATH | O_CLOEXEC)), path, followsLinkOf, links);
}

Result<Descriptor> openDirectory(const std::string& path, std::optional<Owner> owner) {
  const auto found = openItem(path, [](auto maker) { return maker == 0u || maker == ::geteuid(); });
  Descriptor directory;
  if (found) {
    directory = Descriptor(::openat(found->get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  } else if (owner && found.error().isNotFound()) {
    const std::string parent = parentOf(path), name = lastPathComponent(path);
    if (isForMountPoints(parent)) return mustBeMounted(path);
    const Descriptor above = TRY(openDirectory(parent, owner));
    const bool isNew = ::mkdirat(above.get(), name.c_str(), 0777) == 0;
    if (!isNew && errno != EEXIST) return fail(posixError(errno, "failed to make directory " + path));
    directory = Descriptor(::openat(above.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (directory && isNew && ::fchown(directory.get(), owner->uid, owner->gid) != 0)
      LOG_ERROR("chown({}) error {}: {}", path, errno, ::strerrordesc_np(errno));
  } else {
    return fail(found.error());
  }
  if (!directory) return fail(posixError(errno, "failed to open directory " + path));
  return directory;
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
  // After a rename, FAT and the kernel's NTFS write the file's size, and remove its old name, only with all the rest.
  constexpr long kNTFS = 0x7366746e;
  struct statfs fileSystem;
  const bool isLazy = ::fstatfs(directory.get(), &fileSystem) == 0 &&
                      (fileSystem.f_type == MSDOS_SUPER_MAGIC || fileSystem.f_type == kNTFS);
  if (isLazy && ::syncfs(directory.get()) != 0) return callFailed("syncfs", path, "syncfs(" + path + ")");
  return syncToDisk(directory.get(), path);
}

}  // namespace kiv
