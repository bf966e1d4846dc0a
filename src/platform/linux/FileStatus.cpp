#include "platform/FileStatus.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

namespace kiv {
namespace {

Timespec timespecOf(const statx_timestamp& time) {
  return {time.tv_sec, time.tv_nsec};
}

Result<FileStatus> status(int directory, const char* path, int flags) {
  struct statx found;
  // AT_NO_AUTOMOUNT: as with lstat, a look at a disk that is mounted on its first use doesn't mount it.
  if (statx(directory, path, flags | AT_NO_AUTOMOUNT, STATX_BASIC_STATS | STATX_BTIME | STATX_MNT_ID, &found) != 0)
    return fail(posixError(errno, "Failed to read file status"));
  return FileStatus{
      .dev = makedev(found.stx_dev_major, found.stx_dev_minor),
      .rdev = makedev(found.stx_rdev_major, found.stx_rdev_minor),
      .ino = found.stx_ino,
      .mode = found.stx_mode,
      .nlink = found.stx_nlink,
      .uid = found.stx_uid,
      .gid = found.stx_gid,
      .flags = (found.stx_attributes & STATX_ATTR_NODUMP ? FileStatus::kNoDump : 0u) |
               (found.stx_attributes & STATX_ATTR_IMMUTABLE ? FileStatus::kImmutable : 0u) |
               (found.stx_attributes & STATX_ATTR_APPEND ? FileStatus::kAppendOnly : 0u),
      .size = found.stx_size,
      .blocks = found.stx_blocks,
      .accessTime = timespecOf(found.stx_atime),
      .modificationTime = timespecOf(found.stx_mtime),
      .changeTime = timespecOf(found.stx_ctime),
      .creationTime = timespecOf(found.stx_mask & STATX_BTIME ? found.stx_btime : found.stx_mtime),
      .mountId = found.stx_mask & STATX_MNT_ID ? found.stx_mnt_id : 0,
  };
}

}  // namespace

Result<FileStatus> FileStatus::ofPath(const std::string& path) {
  return status(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW);
}

Result<FileStatus> FileStatus::ofItem(int directory, const std::string& name) {
  return status(directory, name.c_str(), AT_SYMLINK_NOFOLLOW);
}

Result<FileStatus> FileStatus::ofDescriptor(int descriptor) {
  return status(descriptor, "", AT_EMPTY_PATH);
}

Result<uint64_t> freeBytesAtPath(const std::string& path) {
  struct statvfs found;
  if (statvfs(path.c_str(), &found) != 0) return fail(posixError(errno, "Failed to read free space of " + path));
  if (found.f_blocks == 0) return INT64_MAX;  // some FUSE file systems don't tell
  return uint64_t{found.f_bavail} * found.f_frsize;
}

}  // namespace kiv
