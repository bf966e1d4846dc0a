#include "platform/SnapshotApi.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/btrfs.h>
#include <linux/capability.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>

#include <algorithm>

#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {
namespace {

constexpr uint64_t kSubvolumeInode = 256;  // what btrfs gives the top directory of every subvolume

// An ordinary user may make a snapshot of its own subvolume, but not delete it.
bool isAdministrator() {
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct sets[_LINUX_CAPABILITY_U32S_3]{};
  return ::syscall(SYS_capget, &header, sets) == 0 && (sets[0].effective & (1u << CAP_SYS_ADMIN));
}

Descriptor openDirectory(const std::string& path) {
  return Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

template <class Arguments>
Result<> change(const std::string& volume, const std::string& name, unsigned long request, Arguments& arguments,
                const std::string& failure) {
  if (name.size() >= sizeof arguments.name) return fail(posixError(ENAMETOOLONG, failure));
  std::ranges::copy(name, arguments.name);
  const Descriptor directory = openDirectory(volume);
  if (!directory) return fail(posixError(errno, fmt::format("open({}) failed", volume)));
  arguments.fd = directory.get();
  const FileStatus before = TRY(FileStatus::ofDescriptor(directory.get()));
  if (::ioctl(directory.get(), request, &arguments) != 0) return fail(posixError(errno, failure));
  // To its user the directory has not changed, nor to the next backup.
  const timespec times[] = {{0, UTIME_OMIT}, {before.modificationTime.seconds, before.modificationTime.nanoseconds}};
  ::futimens(directory.get(), times);
  return {};
}

}  // namespace

bool SnapshotApi::isSupported(const std::string& volume) {
  struct statfs status;
  if (!isAdministrator() || ::statfs(volume.c_str(), &status) != 0) return false;
  if (status.f_type != BTRFS_SUPER_MAGIC || (status.f_flags & ST_RDONLY)) return false;
  const auto top = FileStatus::ofPath(volume);  // a bind mount may show only a part of a subvolume
  return top && top->ino == kSubvolumeInode;
}

Result<> SnapshotApi::create(const std::string& volume, const std::string& name) {
  btrfs_ioctl_vol_args_v2 arguments{.flags = BTRFS_SUBVOL_RDONLY};
  return change(volume, name, BTRFS_IOC_SNAP_CREATE_V2, arguments, "Failed to create APFS snapshot");
}

Result<std::vector<std::string>> SnapshotApi::list(const std::string& volume) {
  auto names = TRY(contentsOfDirectory(volume));
  std::erase_if(names, [&](const std::string& name) {
    const auto status = FileStatus::ofPath(volume + "/" + name);
    return !status || !status->isDirectory() || status->ino != kSubvolumeInode;
  });
  return names;
}

Result<> SnapshotApi::remove(const std::string& volume, const std::string& name) {
  btrfs_ioctl_vol_args arguments{};
  return change(volume, name, BTRFS_IOC_SNAP_DESTROY, arguments,
                fmt::format("Failed to delete existing APFS snapshot {}", name));
}

}  // namespace kiv
