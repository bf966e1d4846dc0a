#pragma once

#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>

#include "core/io/Files.h"
#include "platform/ShareMounter.h"
#include "platform/TestMounts.h"

namespace kiv {

// A file server with one share, for tests: a disk image, which is mounted in the share's stead. Everything but the
// mount itself is real. Mounts are seen by the test program alone, and end with it.
class TestShare final : public ShareMounter {
 public:
  TestShare() {
    std::ofstream(image_).close();
    std::filesystem::resize_file(image_, 2L << 30);  // sparse
    const std::string place = directory_ + "/try";
    std::filesystem::create_directory(place);
    isPossible = keepMountsToOurselves() && succeeds({"mkfs.ext4", "-q", image_}) &&
                 mount({.password = password}, place) && std::filesystem::remove(place + "/lost+found") &&
                 unmount(place, false);
    mountCount = 0;
  }
  ~TestShare() override { std::filesystem::remove_all(directory_); }

  Result<> mount(const NetworkShare& share, const std::string& mountPoint) override {
    if (isDown) return fail(errorDomain, 32, "could not connect");
    if (share.password != password) return fail(kPosixErrorDomain, posix::kEAUTH, "Permission denied");
    if (!succeeds({"mount", "-o", "loop", image_, mountPoint})) return fail(errorDomain, 1, "can't mount the image");
    ++mountCount;
    return {};
  }
  // Unmounts the share, as happens when the server closes the connection.
  static void takeAway(const std::string& mountPoint) { ::umount2(mountPoint.c_str(), MNT_DETACH); }

  // The directory for mount points. There is no link in its path, because the mount table has the real paths.
  const std::string& directory() const { return directory_; }

  static constexpr const char* kImpossible = "no right to mount disk images";
  bool isPossible = false;
  std::string password = "secret";
  std::atomic<bool> isDown = false;
  std::atomic<int> mountCount = 0;

 private:
  const std::string directory_ =
      createUniqueTempDirectory((std::filesystem::temp_directory_path() / "kivshareXXXXXX").string()).value();
  const std::string image_ = directory_ + "/image";
};

}  // namespace kiv
