#include "kivagent/source/APFSSnapshot.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/FileStatus.h"
#include "platform/SnapshotApi.h"

namespace kiv {
namespace {

std::string directoryOn(const std::string& volume) {
  return slashed(volume) + std::string(APFSSnapshot::namePrefix) + "snapshots";
}

std::mutex directoryMutex;  // held until a new directory has its snapshot, and while one is removed

// Gives the directory its modification time back: to its user it has not changed, nor to the next backup.
class UnchangedTime final {
 public:
  explicit UnchangedTime(const std::string& path) : path_(path), before_(FileStatus::ofPath(path)) {}
  ~UnchangedTime() {
    const auto after = FileStatus::ofPath(path_);
    if (!before_ || !after || after->modificationTime == before_->modificationTime) return;
    const auto& time = before_->modificationTime;
    const timespec times[] = {{0, UTIME_OMIT}, {time.seconds, time.nanoseconds}};
    ::utimensat(AT_FDCWD, path_.c_str(), times, 0);
  }
  UnchangedTime(const UnchangedTime&) = delete;

 private:
  const std::string path_;
  const Result<FileStatus> before_;
};

// Only the agent's user may enter the directory. Others could keep a snapshot from being deleted, or run old programs
// in it with the rights that these had at that time.
Result<> makeDirectory(const std::string& volume) {
  const std::string path = directoryOn(volume);
  const UnchangedTime unchanged(volume);
  if (::mkdir(path.c_str(), S_IRWXU) != 0 && errno != EEXIST)
    return fail(posixError(errno, fmt::format("mkdir({}) failed", path)));
  const FileStatus status = TRY(FileStatus::ofPath(path));
  if (!status.isDirectory() || status.uid != ::geteuid() || (status.mode & (S_IRWXG | S_IRWXO)))
    return fail(posixError(EPERM, fmt::format("{} is open to other users; please remove it", path)));
  return {};
}

Result<Descriptor> lock(const std::string& path, int operation) {
  Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory) return fail(posixError(errno, fmt::format("open({}) failed", path)));
  if (::flock(directory.get(), operation | LOCK_NB) != 0)
    return fail(posixError(errno, fmt::format("btrfs snapshot {} is in use", path)));
  return directory;
}

Result<> removeUnused(const std::string& volume, const std::string& path) {
  LOG_INFO("deleting btrfs snapshot {}", path);
  const Descriptor locked = TRY(lock(path, LOCK_EX));
  const std::lock_guard directoryLock(directoryMutex);
  TRY(SnapshotApi::remove(path));
  const UnchangedTime unchanged(volume);
  ::rmdir(directoryOn(volume).c_str());  // fails while another snapshot is in it
  return {};
}

}  // namespace

bool APFSSnapshot::isPossible(const Volume& volume) {
  // Only local disks of the system are asked: a file server or a user's own file system may never answer.
  return volume.isLocallyAttachedDisk && volume.owner == 0 && SnapshotApi::isSupported(volume.mountPoint);
}

Result<std::shared_ptr<APFSSnapshot>> APFSSnapshot::create(const Volume& volume, const std::string& uniqueIdentifier) {
  const std::string path = fmt::format("{}/{}{}", directoryOn(volume.mountPoint), namePrefix, uniqueIdentifier);
  if (FileStatus::ofPath(path)) TRY(removeUnused(volume.mountPoint, path));
  {
    const std::lock_guard directoryLock(directoryMutex);
    TRY(makeDirectory(volume.mountPoint));
    TRY(SnapshotApi::create(volume.mountPoint, path));
  }
  std::shared_ptr<APFSSnapshot> snapshot(new APFSSnapshot(volume.mountPoint, path));
  snapshot->lock_ = TRY(lock(path, LOCK_SH));
  return snapshot;
}

APFSSnapshot::~APFSSnapshot() {
  if (isRemoved_) return;
  if (const auto removed = remove(); !removed) LOG_ERROR("{}", removed.error());
}

Result<> APFSSnapshot::remove() {
  isRemoved_ = true;
  lock_.reset();
  auto removed = removeUnused(volume_, path_);
  if (!removed && removed.error().isNotFound()) return {};  // somebody else was quicker
  return removed;
}

Result<> APFSSnapshot::checkExists() const {
  const auto held = FileStatus::ofDescriptor(lock_.get()), found = FileStatus::ofPath(path_);
  if (isRemoved_ || (held && found && held->dev == found->dev && held->ino == found->ino)) return {};
  return fail(errorDomain, -1, "Our btrfs snapshot was removed by another process");
}

void APFSSnapshot::deleteAllSnapshotsForMountedVolumes(const std::vector<Volume>& volumes) {
  for (const Volume& volume : volumes) {
    if (volume.isMountedDMG || !isPossible(volume)) continue;
    const std::string& top = volume.mountPoint;
    for (const std::string& directory : {top, directoryOn(top)}) {
      const auto names = SnapshotApi::list(directory);
      if (!names && !names.error().isNotFound())
        LOG_ERROR("failed to list the snapshots of {}: {}", directory, names.error());
      for (const std::string& name : names.value_or(std::vector<std::string>())) {
        if (!name.starts_with(namePrefix)) continue;
        const UnchangedTime unchanged(directory);
        const std::string path = slashed(directory) + name;
        // Earlier releases made snapshots in the top directory, where any user may hold a lock on them.
        const auto removed = directory == top ? SnapshotApi::remove(path) : removeUnused(top, path);
        if (!removed) LOG_WARN("{}", removed.error());
      }
    }
  }
}

}  // namespace kiv
