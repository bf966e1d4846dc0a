#include "kivagent/source/APFSSnapshot.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>

#include "kivagent/source/TestBtrfs.h"
#include "platform/FileStatus.h"
#include "platform/SnapshotApi.h"

namespace kiv {
namespace {

using testing::UnorderedElementsAre;

class APFSSnapshotTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!disk_.isPossible) GTEST_SKIP() << TestBtrfs::kImpossible;
  }
  auto snapshots() const { return SnapshotApi::list(directory_).value(); }
  void write(std::string_view text) const { std::ofstream(disk_.mountPoint + "/file") << text; }

  const TestBtrfs disk_;
  const std::string directory_ = disk_.mountPoint + "/com_pellworth_kivagent_snapshots";
  const Volume volume_{.mountPoint = disk_.mountPoint, .isLocallyAttachedDisk = true};
};

TEST_F(APFSSnapshotTest, StaysAsItWasUntilItGoes) {
  ASSERT_TRUE(APFSSnapshot::isPossible(volume_));
  write("before");
  const auto before = FileStatus::ofPath(disk_.mountPoint).value();
  auto snapshot = APFSSnapshot::create(volume_, "disk_1").value();
  write("after");
  EXPECT_EQ(textOf(contentsOfFile(snapshot->path() + "/file").value()), "before");
  EXPECT_FALSE(std::ofstream(snapshot->path() + "/file"));

  const auto other = APFSSnapshot::create(volume_, "disk_12").value();
  EXPECT_FALSE(APFSSnapshot::create(volume_, "disk_1"));  // in use
  snapshot.reset();
  EXPECT_THAT(snapshots(), UnorderedElementsAre("com_pellworth_kivagent_disk_12"));
  EXPECT_EQ(FileStatus::ofPath(disk_.mountPoint)->modificationTime, before.modificationTime);
}

TEST_F(APFSSnapshotTest, IsClosedToOtherUsers) {
  const auto isOpenToOthers = [&](const std::string& path) {
    const Descriptor top(::open(disk_.mountPoint.c_str(), O_PATH));  // the way there may be closed, too
    EXPECT_EQ(::seteuid(65534), 0);
    const Descriptor opened(::openat(top.get(), path.substr(disk_.mountPoint.size() + 1).c_str(), O_RDONLY));
    EXPECT_EQ(::seteuid(0), 0);
    return static_cast<bool>(opened);
  };
  write("");
  ASSERT_TRUE(isOpenToOthers(disk_.mountPoint + "/file"));
  auto snapshot = APFSSnapshot::create(volume_, "disk_1").value();
  EXPECT_FALSE(isOpenToOthers(snapshot->path()));
  EXPECT_FALSE(isOpenToOthers(snapshot->path() + "/file"));
  snapshot.reset();

  // No snapshot is made in a directory that a user has put there first.
  std::filesystem::create_directory(directory_);
  EXPECT_FALSE(APFSSnapshot::create(volume_, "disk_1"));
  std::filesystem::remove(directory_);
  std::filesystem::create_directory_symlink("/root", directory_);
  EXPECT_FALSE(APFSSnapshot::create(volume_, "disk_1"));
}

TEST_F(APFSSnapshotTest, ThoseLeftBehindAreSweptAway) {
  auto used = APFSSnapshot::create(volume_, "disk_1").value();
  for (const char* name : {"com_pellworth_kivagent_disk_1_left", "com_pellworth_kivagent_disk_2"})
    ASSERT_TRUE(SnapshotApi::create(disk_.mountPoint, directory_ + "/" + name));
  write("new");
  const auto next = APFSSnapshot::create(volume_, "disk_2").value();
  EXPECT_EQ(textOf(contentsOfFile(next->path() + "/file").value()), "new");

  // Earlier releases made snapshots in the top directory, where any user can lock them.
  const std::string old = disk_.mountPoint + "/com_pellworth_kivagent_disk_1", theirs = disk_.mountPoint + "/users";
  for (const std::string& path : {old, theirs}) ASSERT_TRUE(SnapshotApi::create(disk_.mountPoint, path));
  std::filesystem::create_directory(disk_.mountPoint + "/com_pellworth_kivagent_folder");
  const Descriptor locked(::open(old.c_str(), O_RDONLY));
  ASSERT_EQ(::flock(locked.get(), LOCK_SH), 0);

  Volume image = volume_;
  image.isMountedDMG = true;
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes({image});
  EXPECT_EQ(snapshots().size(), 3u);
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes({volume_});
  EXPECT_THAT(snapshots(), UnorderedElementsAre("com_pellworth_kivagent_disk_1", "com_pellworth_kivagent_disk_2"));
  EXPECT_THAT(SnapshotApi::list(disk_.mountPoint).value(), UnorderedElementsAre("users"));
  EXPECT_TRUE(std::filesystem::exists(disk_.mountPoint + "/com_pellworth_kivagent_folder"));
}

TEST_F(APFSSnapshotTest, IsNotForEveryVolume) {
  std::filesystem::create_directory(disk_.mountPoint + "/folder");
  Volume volume = volume_;
  volume.mountPoint += "/folder";  // as if it were mounted by itself
  EXPECT_FALSE(APFSSnapshot::isPossible(volume));
  volume.mountPoint = "/proc";
  EXPECT_FALSE(APFSSnapshot::isPossible(volume));
  ASSERT_EQ(::seteuid(65534), 0);
  EXPECT_FALSE(APFSSnapshot::isPossible(volume_));
  ASSERT_EQ(::seteuid(0), 0);
  // In a container, root may make snapshots, but not delete them.
  const auto askInContainer = [&] { ::_exit(::unshare(CLONE_NEWUSER) == 0 ? APFSSnapshot::isPossible(volume_) : 2); };
  EXPECT_EXIT(askInContainer(), testing::ExitedWithCode(0), "");
  ASSERT_TRUE(succeeds({"btrfs", "property", "set", disk_.mountPoint, "ro", "true"}));
  EXPECT_FALSE(APFSSnapshot::isPossible(volume_));
  ASSERT_TRUE(succeeds({"btrfs", "property", "set", disk_.mountPoint, "ro", "false"}));
  ASSERT_EQ(::mount(nullptr, disk_.mountPoint.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  EXPECT_FALSE(APFSSnapshot::isPossible(volume_));
}

}  // namespace
}  // namespace kiv
