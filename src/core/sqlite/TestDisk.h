#pragma once

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>

// Imitates a power cut: every file that is synced is copied to the directory `survivors`, and only the copies survive.
// With `diskFails`, syncing fails. These functions replace the C library's, so only one file of a test program may
// include this header.
namespace {
std::filesystem::path survivors;
bool diskFails = false;
std::atomic<int> syncs = 0;
}  // namespace

extern "C" int fdatasync(int descriptor) {
  ++syncs;
  if (diskFails) {
    errno = EIO;
    return -1;
  }
  if (!survivors.empty()) {
    const auto name = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).filename();
    const int copy = open((survivors / name).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    std::array<char, 65536> buffer;
    ssize_t length = 0;
    for (off_t offset = 0; (length = pread(descriptor, buffer.data(), buffer.size(), offset)) > 0; offset += length)
      if (write(copy, buffer.data(), length) != length) abort();
    close(copy);
  }
  return static_cast<int>(syscall(SYS_fdatasync, descriptor));
}
extern "C" int fsync(int descriptor) {
  return fdatasync(descriptor);
}
