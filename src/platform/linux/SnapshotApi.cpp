#include "platform/SnapshotApi.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/btrfs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>

#include "core/base/Text.h"
#include "core/io/Descriptor.h"
#include "core/io/Files.h"
#include "platform/FileStatus.h"

namespace kiv {
namespace {

constexpr uint64_t kSubvolumeInode = 256;  // what btrfs gives the top directory of every subvolume

Descriptor directoryAt(const std::string& path) {
  return Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// Ordinary users, and root in a container, may make a snapshot but not delete it. Deleting takes the same right as this
// search, whose result doesn't matter.
bool mayDelete(const std::string& volume) {
  const Descriptor directory = directoryAt(volume);
  btrfs_ioctl_search_args search{};
  return ::ioctl(directory.get(), BTRFS_IOC_TREE_SEARCH, &search) == 0;
}

template <class Arguments>
Result<> change(const std::string& path, unsigned long request, Arguments& arguments, const std::string& failure) {
  const std::string name = lastPathComponent(path), parent = stringByDeletingLastPathComponent(path);
  if (name.size() >= sizeof arguments.name) return fail(posixError(ENAMETOOLONG, failure));
  std::ranges::copy(name, arguments.name);
  const Descriptor directory = directoryAt(parent);
  if (!directory) return fail(posixError(errno, fmt::format("open({}) failed", parent)));
  if (::ioctl(directory.get(), request, &arguments) != 0) return fail(posixError(errno, failure));
  return {};
}

}  // namespace

bool SnapshotApi::isSupported(const std::string& volume) {
  const auto top = FileStatus::ofPath(volume);  // a bind mount may show only a part of a subvolume
  return top && top->ino == kSubvolumeInode && ::access(volume.c_str(), W_OK) == 0 && mayDelete(volume);
}

Result<> SnapshotApi::create(const std::string& volume, const std::string& path) {
  const Descriptor source = directoryAt(volume);
  if (!source) return fail(posixError(errno, fmt::format("open({}) failed", volume)));
  btrfs_ioctl_vol_args_v2 arguments{.fd = source.get(), .flags = BTRFS_SUBVOL_RDONLY};
  return change(path, BTRFS_IOC_SNAP_CREATE_V2, arguments, "Failed to create btrfs snapshot");
}

Result<std::vector<std::string>> SnapshotApi::list(const std::string& directory) {
  auto names = TRY(contentsOfDirectory(directory));
  std::erase_if(names, [&](const std::string& name) {
    const auto status = FileStatus::ofPath(directory + "/" + name);
    return !status || !status->isDirectory() || status->ino != kSubvolumeInode;
  });
  return names;
}

Result<> SnapshotApi::remove(const std::string& path) {
  btrfs_ioctl_vol_args arguments{};
  return change(path, BTRFS_IOC_SNAP_DESTROY, arguments,
                fmt::format("Failed to delete existing btrfs snapshot {}", path));
}

}  // namespace kiv
