#include "platform/MountTable.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/io/Files.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

using testing::ElementsAre;

class MountTableTest : public testing::Test {
 protected:
  ~MountTableTest() override { std::filesystem::remove_all(directory_); }
  std::vector<MountedFileSystem> read(const std::string& table) {
    std::ofstream(files_.table) << table;
    return SystemMountTable(files_).read().value();
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/mounts-XXXXXX").value();
  const SystemMountTable::Files files_{directory_ + "/table", directory_ + "/fstab", directory_ + "/disk"};
};

TEST_F(MountTableTest, ReadsWhatIsMounted) {
  std::ofstream(files_.fstab) << "/dev/no1 /hidden\\040disk ext4 defaults,x-gvfs-hide 0 2\n";
  const auto all = read("1 0 0:1 / / rw - rootfs rootfs rw\n"
                        "27 1 0:31 /@ / rw,relatime shared:1 master:2 - btrfs /dev/no0 rw,subvol=/@\n"
                        "28 27 0:21 / /proc rw - proc proc rw\n"
                        "29 27 8:1 / /a\\040b\\134c ro,noatime - ext4 /dev/no1 rw\n"
                        "30 27 0:40 / /share rw - cifs //server/a\\040share ro,vers=3.0\n"
                        "31 27 0:41 / /home/me/key rw - fuse.sshfs me@host: rw,user_id=1000,group_id=1000\n"
                        "32 27 0:42 / /docker/merged rw - overlay overlay rw\n"
                        "33 27 8:2 / /boot/efi rw - vfat /dev/no2 rw\n"
                        "34 27 8:3 / /hidden\\040disk rw - ext4 /dev/no3 rw\n"
                        "35 27 8:4 / /under rw - ext4 /dev/no4 rw\n"
                        "36 35 0:43 / /under rw - tmpfs tmpfs rw\n"
                        "38 27 0:31 /@/.snapshots /.snapshots rw - btrfs /dev/no0 rw\n"
                        "39 27 253:1 / /data/.snapshots/1/snapshot ro - ext4 /dev/no5 ro\n"
                        "37 27 7:0 / /snap rw - squashfs /dev/loop999 ro\n"
                        "a torn line\n");
  std::vector<std::string> points, hidden;
  for (const auto& mounted : all) (mounted.isHidden ? hidden : points).push_back(mounted.mountPoint);
  ASSERT_THAT(points, ElementsAre("/", "/a b\\c", "/share", "/home/me/key"));
  EXPECT_THAT(hidden, ElementsAre("/docker/merged", "/boot/efi", "/hidden disk", "/.snapshots",
                                  "/data/.snapshots/1/snapshot", "/snap"));

  EXPECT_EQ(all[0].root, "/@");
  EXPECT_EQ(all[0].type, "btrfs");
  EXPECT_FALSE(all[0].readOnly);
  EXPECT_EQ(all[1].device, 0x801u);
  EXPECT_TRUE(all[1].readOnly && all[1].isLocal && !all[1].isDiskImage);
  EXPECT_EQ(all[2].type, "smbfs");
  EXPECT_EQ(all[2].source, "//server/a share");
  EXPECT_TRUE(all[2].readOnly && !all[2].isLocal);
  EXPECT_EQ(all[3].owner, 1000u);
  EXPECT_FALSE(all[3].isLocal);
  EXPECT_TRUE(all.back().isDiskImage);
}

TEST_F(MountTableTest, SingleFilesAreNoVolumes) {
  EXPECT_THAT(read("1 0 8:1 /containers/1/hosts " + files_.table + " rw - ext4 /dev/no1 rw\n"), testing::IsEmpty());
}

TEST_F(MountTableTest, DisksThatCannotBeReadHaveTheirNamesFromLinks) {
  // /dev/null stands for such a disk: not even root can read a name from it.
  for (const char* names : {"by-uuid", "by-label"}) std::filesystem::create_directories(files_.disks + "/" + names);
  std::filesystem::create_symlink("/dev/null", files_.disks + "/by-uuid/12AB-34CD");
  std::filesystem::create_symlink("/dev/null", files_.disks + "/by-label/My\\x20Disk");
  std::filesystem::create_symlink("/dev/zero", files_.disks + "/by-label/Another");
  const auto all = read("1 0 8:1 / /mnt rw - vfat /dev/null rw\n");
  EXPECT_EQ(all.at(0).uuid, "12AB-34CD");
  EXPECT_EQ(all.at(0).label, "My Disk");
}

TEST_F(MountTableTest, NobodyLendsAVolumeTheNameOfAnother) {
  const std::string image = directory_ + "/image";
  std::ofstream(image).close();
  std::filesystem::resize_file(image, 4 << 20);
  if (!succeeds({"mkfs.ext4", "-q", "-L", "Backups", image})) GTEST_SKIP() << "no mkfs.ext4";
  std::filesystem::create_directories(files_.disks + "/by-uuid");
  std::filesystem::create_symlink("/dev/null", files_.disks + "/by-uuid/12AB-34CD");
  for (const auto& mounted : read("1 0 0:50 / /a rw - fuse /dev/.." + image + " rw,user_id=1000\n" +
                                  "2 0 0:51 / /b rw - fuse.x /dev/null rw,user_id=1000\n" +
                                  "3 0 0:52 / /c rw - ext4 /dev/.." + image + " rw\n"))
    EXPECT_FALSE(mounted.uuid || mounted.label) << mounted.mountPoint;
}

TEST_F(MountTableTest, StopsWaiting) {
  SystemMountTable table;
  std::jthread waiting([&](std::stop_token stop) {
    while (table.waitForChange(stop)) continue;
  });
}

}  // namespace
}  // namespace kiv
