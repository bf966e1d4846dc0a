#pragma once

#include <sys/stat.h>

#include <string>

#include "core/base/Date.h"
#include "core/base/Result.h"

namespace kiv {

// What the file system tells of one item, from a single system call. A plain value.
struct FileStatus {
  // Numbered as in backup records.
  enum Flag : uint32_t { kNoDump = 0x1, kImmutable = 0x20000, kAppendOnly = 0x40000, kDataless = 0x40000000 };

  uint64_t dev = 0;   // makedev(major, minor)
  uint64_t rdev = 0;  // the device that a device file stands for
  uint64_t ino = 0;
  uint32_t mode = 0;  // type and permissions
  uint32_t nlink = 0;
  uint32_t uid = 0;
  uint32_t gid = 0;
  uint32_t flags = 0;
  uint64_t size = 0;
  uint64_t blocks = 0;  // of 512 bytes
  Timespec accessTime;
  Timespec modificationTime;
  Timespec changeTime;
  Timespec creationTime;  // the modification time where the file system keeps none
  // Identifies the mount: on btrfs and overlays, one mount has several device numbers. 0 when unknown.
  uint64_t mountId = 0;

  bool isDirectory() const { return S_ISDIR(mode); }
  bool isRegularFile() const { return S_ISREG(mode); }
  bool isSymbolicLink() const { return S_ISLNK(mode); }
  bool isDataless() const { return flags & kDataless; }  // its contents are only in the cloud; never so on Linux
  bool isOnMountOf(const FileStatus& other) const {
    return mountId && other.mountId ? mountId == other.mountId : dev == other.dev;
  }
  // Compares two looks at one path. Inode numbers alone are not enough: FAT, FUSE and some shares give an item a new
  // one when the kernel has forgotten it.
  bool isSameItemAs(const FileStatus& other) const {
    return ino == other.ino ||
           (creationTime == other.creationTime && uid == other.uid && gid == other.gid && mode == other.mode);
  }

  // A final symbolic link is not followed. A missing item is the POSIX error ENOENT.
  static Result<FileStatus> ofPath(const std::string& path);
  static Result<FileStatus> ofItem(int directory, const std::string& name);
  static Result<FileStatus> ofDescriptor(int descriptor);
};

// The free space for ordinary users on the file system that holds the path.
Result<uint64_t> freeBytesAtPath(const std::string& path);

}  // namespace kiv
