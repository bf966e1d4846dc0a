/*
 * Builds a small /proc and /sys below the temporary root and checks that physicalMemory takes the
 * lowest limit it finds there.
 */
#include "core/base/WithinMemory.h"

#include <gtest/gtest.h>

#include <fstream>

#include "core/base/TestRoot.h"

namespace kiv {
namespace {

void write(const std::string& path, const std::string& text) {
  const std::filesystem::path file = kTestRoot.directory + path;
  std::filesystem::create_directories(file.parent_path());
  std::ofstream(file) << text;
}

TEST(PhysicalMemory, IsThatOfTheContainer) {
  const std::string& root = kTestRoot.directory;
  // Nothing is written below the root yet, so no limit applies. The steps after this build on each
  // other, each limit lower than the one before.
  const uint64_t machine = physicalMemory(root);
  EXPECT_GT(machine, 100'000'000U);
  write("/proc/self/cgroup", "1:name=systemd:/other\n0::/slice/service\n");
  write("/sys/fs/cgroup/slice/service/memory.max", "max\n");
  EXPECT_EQ(physicalMemory(root), machine);
  // This limit belongs to the parent group and is found by climbing up from /slice/service.
  write("/sys/fs/cgroup/slice/memory.max", "70000000\n");
  EXPECT_EQ(physicalMemory(root), 70'000'000U);
  write("/sys/fs/cgroup/memory/memory.limit_in_bytes", "60000000\n");
  EXPECT_EQ(physicalMemory(root), 60'000'000U);
}

}  // namespace
}  // namespace kiv
