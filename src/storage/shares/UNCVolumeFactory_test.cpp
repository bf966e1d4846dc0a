#include "storage/shares/UNCVolumeFactory.h"

#include <gtest/gtest.h>

#include <barrier>

#include "platform/MountTable.h"
#include "storage/shares/TestShare.h"

namespace kiv {
namespace {

class UNCVolumeFactoryTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!share_.isPossible) GTEST_SKIP() << TestShare::kImpossible;
  }
  // The number of mounted shares.
  int mounted() const {
    int count = 0;
    const auto table = readMountTable().value();
    for (const auto& mounted : table) count += mounted.mountPoint.starts_with(mountsDir_ + "/");
    return count;
  }
  static NetworkShare share(std::string uncPath, std::string password = "secret") {
    return {.uncPath = std::move(uncPath), .password = std::move(password)};
  }

  TestShare share_;
  const std::string mountsDir_ = share_.directory() + "/mounts";
};

TEST_F(UNCVolumeFactoryTest, MountsOnceForAllUsersAndUntilNobodyIsLeft) {
  UNCVolumeFactory factory(share_, mountsDir_, std::chrono::milliseconds(100));
  auto first = factory.acquire(share("//nas/photos")).value();
  auto second = factory.acquire(share("//nas/photos")).value();
  auto inner = factory.acquire(share("//nas/photos/2024")).value();
  EXPECT_EQ(first->mountPoint(), second->mountPoint());
  EXPECT_EQ(mounted(), 2);
  EXPECT_EQ(std::filesystem::status(mountsDir_).permissions(), std::filesystem::perms::owner_all);

  first.reset();
  inner.reset();
  while (mounted() == 2) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(mounted(), 1) << "in use";
  second.reset();
  while (!std::filesystem::is_empty(mountsDir_)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(mounted(), 0);

  first = factory.acquire(share("//nas/photos")).value();
  EXPECT_EQ(mounted(), 1);
}

TEST_F(UNCVolumeFactoryTest, TestsALoginWhateverIsMounted) {
  UNCVolumeFactory factory(share_, mountsDir_);
  const auto used = factory.acquire(share("//nas/photos")).value();
  EXPECT_TRUE(factory.test(share("//nas/photos")));
  EXPECT_TRUE(factory.test(share("//nas/photos", "wrong")).error().isErrorWithDomain(kPosixErrorDomain, 80));
  EXPECT_EQ(mounted(), 1);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mountsDir_), {}), 1);

  for (const char* path : {"nas/photos", "//nas", "//nas/", "//nas//photos", "//nas/../photos", "//nas/photos/.", "//",
                           "//nas/photos:/a"}) {
    EXPECT_EQ(factory.acquire(share(path)).error().code(), -1) << path;
    EXPECT_EQ(factory.test(share(path)).error().code(), -1) << path;
  }
}

// The connection is dead, but the kernel takes it for a good one.
TEST_F(UNCVolumeFactoryTest, RemountsWhatKeepsFailingOnceForAllThreads) {
  UNCVolumeFactory factory(share_, mountsDir_);
  const auto volume = factory.acquire(share("//nas/photos")).value();
  const uint64_t broken = volume->mountGeneration();
  constexpr int kThreads = 8;
  std::atomic<int> repaired = 0;
  {
    std::barrier together(kThreads);
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i)
      threads.emplace_back([&] {
        bool isFirst = true;
        const auto result = volume->perform([&]() -> Result<> {
          if (std::exchange(isFirst, false)) together.arrive_and_wait();
          if (volume->mountGeneration() == broken) return fail(posixError(ECONNRESET, "read"));
          return {};
        });
        if (result) ++repaired;
      });
  }
  EXPECT_EQ(repaired, kThreads);
  EXPECT_EQ(share_.mountCount, 2);

  int attempts = 0;
  const auto failing = [&](const Error& error) {
    attempts = 0;
    return volume->perform([&]() -> Result<> { return ++attempts, fail(error); }).error().code();
  };
  EXPECT_EQ(failing(posixError(EIO, "read")), -55);
  EXPECT_EQ(attempts, 3);
  EXPECT_EQ(failing(posixError(ENOENT, "read")), posix::kENOENT);
  EXPECT_EQ(failing(posixError(ENOSPC, "write")), posix::kENOSPC);
  EXPECT_EQ(attempts, 1);
}

}  // namespace
}  // namespace kiv
