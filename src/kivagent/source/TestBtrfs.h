#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "core/io/Files.h"
#include "platform/TestMounts.h"

namespace kiv {

// A volume of btrfs, for tests: a disk image, mounted for the test program alone. To be made before there are threads.
class TestBtrfs final {
  const std::string directory_ =
      std::filesystem::canonical(
          createUniqueTempDirectory((std::filesystem::temp_directory_path() / "kivbtrfsXXXXXX").string()).value())
          .string();

 public:
  TestBtrfs() {
    const std::string image = directory_ + "/image";
    std::ofstream(image).close();
    std::filesystem::resize_file(image, 200 << 20);
    std::filesystem::create_directory(mountPoint);
    isPossible = keepMountsToOurselves() && succeeds({"mkfs.btrfs", "-q", image}) &&
                 succeeds({"mount", "-o", "loop", image, mountPoint});
  }
  ~TestBtrfs() {
    if (isPossible) ::umount2(mountPoint.c_str(), MNT_DETACH);
    std::filesystem::remove_all(directory_);
  }
  TestBtrfs(const TestBtrfs&) = delete;

  static constexpr const char* kImpossible = "no btrfs, or no right to mount disk images";
  bool isPossible = false;

  const std::string mountPoint = directory_ + "/volume";
};

}  // namespace kiv
