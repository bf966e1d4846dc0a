#include "kivagent/source/APFSSnapshot.h"

#include <fcntl.h>
#include <sys/file.h>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/FileStatus.h"
#include "platform/SnapshotApi.h"

namespace kiv {
namespace {

Result<Descriptor> lock(const std::string& volume, const std::string& name, int operation) {
  const std::string path = slashed(volume) + name;
  Descriptor directory(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory) return fail(posixError(errno, fmt::format("open({}) failed", path)));
  if (::flock(directory.get(), operation | LOCK_NB) != 0)
    return fail(posixError(errno, fmt::format("APFS snapshot {} is in use", path)));
  return directory;
}

Result<> removeUnused(const std::string& volume, const std::string& name) {
  LOG_INFO("deleting APFS snapshot {}", name);
  const Descriptor locked = TRY(lock(volume, name, LOCK_EX));
  return SnapshotApi::remove(volume, name);
}

}  // namespace

bool APFSSnapshot::isPossible(const Volume& volume) {
  // Only local disks of the system are asked: a file server or a user's own file system may never answer.
  return volume.isLocallyAttachedDisk && volume.owner == 0 && SnapshotApi::isSupported(volume.mountPoint);
}

Result<std::shared_ptr<APFSSnapshot>> APFSSnapshot::create(const Volume& volume, const std::string& uniqueIdentifier) {
  const std::string name = std::string(namePrefix) + uniqueIdentifier;
  auto created = SnapshotApi::create(volume.mountPoint, name);
  if (!created && created.error().isErrorWithDomain(kPosixErrorDomain, posix::kEEXIST)) {
    TRY(removeUnused(volume.mountPoint, name));
    created = SnapshotApi::create(volume.mountPoint, name);
  }
  TRY(std::move(created));
  std::shared_ptr<APFSSnapshot> snapshot(new APFSSnapshot(volume.mountPoint, name));
  snapshot->lock_ = TRY(lock(volume.mountPoint, name, LOCK_SH));
  return snapshot;
}

APFSSnapshot::~APFSSnapshot() {
  if (isRemoved_) return;
  if (const auto removed = remove(); !removed) LOG_ERROR("{}", removed.error());
}

Result<> APFSSnapshot::remove() {
  isRemoved_ = true;
  lock_.reset();
  auto removed = removeUnused(volume_, name_);
  if (!removed && removed.error().isNotFound()) return {};  // somebody else was quicker
  return removed;
}

Result<> APFSSnapshot::checkExists() const {
  const auto held = FileStatus::ofDescriptor(lock_.get()), found = FileStatus::ofPath(path());
  if (isRemoved_ || (held && found && held->dev == found->dev && held->ino == found->ino)) return {};
  return fail(errorDomain, -1, "Our APFS snapshot was removed by another process");
}

std::string APFSSnapshot::path() const {
  return slashed(volume_) + name_;
}

void APFSSnapshot::deleteAllSnapshotsForMountedVolumes(const std::vector<Volume>& volumes) {
  for (const Volume& volume : volumes) {
    if (volume.isMountedDMG || !isPossible(volume)) continue;
    const auto names = SnapshotApi::list(volume.mountPoint);
    if (!names) LOG_ERROR("failed to list the snapshots of {}: {}", volume.mountPoint, names.error());
    for (const std::string& name : names.value_or(std::vector<std::string>()))
      if (name.starts_with(namePrefix))
        if (const auto removed = removeUnused(volume.mountPoint, name); !removed) LOG_WARN("{}", removed.error());
  }
}

}  // namespace kiv
