#include "kivagent/source/APFSSnapshot.h"

#include <gmock/gmock.h>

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
  auto snapshots() const { return SnapshotApi::list(disk_.mountPoint).value(); }
  void write(std::string_view text) const { std::ofstream(disk_.mountPoint + "/file") << text; }

  const TestBtrfs disk_;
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

TEST_F(APFSSnapshotTest, ThoseLeftBehindAreSweptAway) {
  for (const char* name : {"com_pellworth_kivagent_disk_1", "com_pellworth_kivagent_disk_2", "users"})
    ASSERT_TRUE(SnapshotApi::create(disk_.mountPoint, name));
  std::filesystem::create_directory(disk_.mountPoint + "/com_pellworth_kivagent_folder");
  write("new");
  const auto used = APFSSnapshot::create(volume_, "disk_1").value();
  EXPECT_EQ(textOf(contentsOfFile(used->path() + "/file").value()), "new");

  Volume image = volume_;
  image.isMountedDMG = true;
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes({image});
  EXPECT_EQ(snapshots().size(), 3u);
  APFSSnapshot::deleteAllSnapshotsForMountedVolumes({volume_});
  EXPECT_THAT(snapshots(), UnorderedElementsAre("com_pellworth_kivagent_disk_1", "users"));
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
  ASSERT_EQ(::mount(nullptr, disk_.mountPoint.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  EXPECT_FALSE(APFSSnapshot::isPossible(volume_));
}

}  // namespace
}  // namespace kiv
