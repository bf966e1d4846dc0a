#pragma once

#include <sched.h>
#include <sys/mount.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "core/io/Files.h"
#include "platform/Task.h"

namespace kiv {

// A volume of btrfs, for tests: a disk image, mounted for the test program alone. To be made before there are threads.
class TestBtrfs final {
  const std::string directory_ =
      std::filesystem::canonical(
          createUniqueTempDirectory((std::filesystem::temp_directory_path() / "kivbtrfsXXXXXX").string()).value())
          .string();

 public:
  TestBtrfs() {
    static const bool isAlone =
        ::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    const std::string image = directory_ + "/image";
    std::ofstream(image).close();
    std::filesystem::resize_file(image, 200 << 20);
    std::filesystem::create_directory(mountPoint);
    isPossible = isAlone && run("mkfs.btrfs", {"-q", image}) && run("mount", {"-o", "loop", image, mountPoint});
  }
  ~TestBtrfs() {
    if (isPossible) ::umount2(mountPoint.c_str(), MNT_DETACH);
    std::filesystem::remove_all(directory_);
  }
  TestBtrfs(const TestBtrfs&) = delete;

  static bool run(const std::string& program, std::vector<std::string> args) {
    args.insert(args.begin(), program);
    Task task("/usr/bin/env", std::move(args));
    return task.execute() && task.exitCode() == 0;
  }

  static constexpr const char* kImpossible = "no btrfs, or no right to mount disk images";
  bool isPossible = false;

  const std::string mountPoint = directory_ + "/volume";
};

}  // namespace kiv
