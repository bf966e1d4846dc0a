#include "kivagent/volumes/VolumeManager.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>

#include "core/base/KivAgentConstants.h"
#include "core/io/Files.h"
#include "kivagent/volumes/BackupPlanInitializer.h"
#include "platform/TestMounts.h"

namespace kiv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using std::chrono_literals::operator""s;

class ScriptedMountTable : public MountTable {
 public:
  Result<std::vector<MountedFileSystem>> read() override {
    std::lock_guard lock(mutex_);
    ++reads_;
    return mounted_;
  }
  bool waitForChange(std::stop_token stop) override {
    std::unique_lock lock(mutex_);
    if (!changed_.wait(lock, stop, [this] { return hasChanged_; })) return false;
    hasChanged_ = false;
    return true;
  }
  // Without an event, only a reload shows the new table.
  void set(std::vector<MountedFileSystem> mounted, bool event = true) {
    std::lock_guard lock(mutex_);
    mounted_ = std::move(mounted);
    hasChanged_ = event;
    changed_.notify_all();
  }
  int reads() {
    std::lock_guard lock(mutex_);
    return reads_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::vector<MountedFileSystem> mounted_;
  bool hasChanged_ = false;
  int reads_ = 0;
};

// The main queue, and what it tells of one volume manager.
class VolumeManagerTest : public testing::Test, public VolumeManagerListener {
 protected:
  ~VolumeManagerTest() override { stopQueue(); }
  void stopQueue() {
    queue_.stop();
    if (thread_.joinable()) thread_.join();
  }

  void volumeManagerVolumeDidMount(const Volume& volume) override { add("mounted " + volume.mountPoint); }
  void volumeManagerVolumeDidChange(const Volume& from, const Volume& to) override {
    add("changed " + from.volumeName + " to " + to.volumeName);
  }
  void volumeManagerVolumeWillOrDidUnmount(const Volume& volume) override { add("unmounted " + volume.mountPoint); }

  void add(std::string event) {
    EXPECT_TRUE(queue_.isCurrent());
    std::lock_guard lock(mutex_);
    events_.push_back(std::move(event));
    added_.notify_all();
  }
  std::vector<std::string> takeEvents(size_t count) {
    std::unique_lock lock(mutex_);
    added_.wait_for(lock, 20s, [&] { return events_.size() >= count; });
    return std::exchange(events_, {});
  }

  MainQueue queue_;
  std::thread thread_{[this] { queue_.run(); }};
  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::string> events_;
};

class ScriptedVolumeManagerTest : public VolumeManagerTest {
 protected:
  ~ScriptedVolumeManagerTest() override { stopQueue(); }
  VolumeManager& managerOf(std::vector<MountedFileSystem> mounted) {
    table_.set(std::move(mounted), false);
    return manager_.emplace(table_, queue_, std::chrono::milliseconds(50));
  }
  const MountedFileSystem root_{.mountPoint = "/", .source = "/dev/sda1", .uuid = "root-uuid"};
  const MountedFileSystem disk_{.mountPoint = "/mnt/disk", .source = "/dev/sdb1", .device = 17, .uuid = "disk-uuid"};
  ScriptedMountTable table_;

 private:
  std::optional<VolumeManager> manager_;
};

TEST_F(ScriptedVolumeManagerTest, NamesVolumes) {
  MountedFileSystem subvolume = disk_, again = disk_, hidden = disk_;
  subvolume.root = subvolume.mountPoint = "/sub volume@1";
  again.mountPoint = "/mnt/again";
  again.label = "Same";
  hidden.source = "other";
  hidden.mountPoint = KivAgentConstants::shared().applicationSupportDir + "UNC.noindex/share";
  VolumeManager& volumes = managerOf(
      {root_, disk_, subvolume, again, hidden, {.mountPoint = "/Volumes/a share", .source = "//server/share"}});

  std::vector<std::string> listed;
  for (const Volume& volume : volumes.mountedVolumes())
    listed.push_back(volume.diskIdentifier + "|" + volume.volumeName + "|" + volume.description());
  EXPECT_THAT(listed, ElementsAre("ROOT|/|/", "disk-uuid|disk|/mnt/disk",
                                  "disk-uuid%2Fsub%20volume%401|sub volume@1|/sub volume@1",
                                  "disk-uuid|share|" + hidden.mountPoint + " (dontbrowse)",
                                  "%2FVolumes%2Fa%20share|a share|/Volumes/a share"));
  EXPECT_EQ(volumes.volumeForDiskIdentifier("ROOT")->volumeUUID, "root-uuid");
  EXPECT_EQ(volumes.volumeForDiskIdentifier("disk-uuid")->mountPoint, "/mnt/disk");
  EXPECT_EQ(volumes.volumeForMountPoint("/mnt/again")->volumeName, "Same");
}

TEST_F(ScriptedVolumeManagerTest, FindsTheVolumeOfAPath) {
  VolumeManager& volumes = managerOf({{.mountPoint = "/V/A"}, {.mountPoint = "/V/A/B"}});  // lacks even "/"
  for (const auto& [path, mountPoint] : std::map<std::string, std::string>{
           {"/V/A/B/x", "/V/A/B"}, {"/V/A/x", "/V/A"}, {"/V/A", "/V/A"}, {"/V/Ab/x", "/"}, {"/", "/"}})
    EXPECT_EQ(volumes.volumeForPath(path)->mountPoint, mountPoint) << path;

  BackupPlan plan;
  auto& folders = plan.backupFolderPlansByUUID;
  folders["1"].localPath = "/V/A/B/folder";
  folders["2"] = {.useDiskIdentifier = true, .localPath = "/V/A"};
  folders["3"] = {.localPath = "/V/A", .localMountPoint = "/old"};
  folders["4"].localPath = "//server/share/folder";
  folders["5"] = BackupFolderPlan::allDrivesDefault();
  ASSERT_TRUE(BackupPlanInitializer::intializeBackupFolderPlanMountPointsForBackupPlan(plan, volumes));
  EXPECT_EQ(folders["1"].localMountPoint, "/V/A/B");
  EXPECT_EQ(folders["3"].localMountPoint, "/old");
  for (const char* untouched : {"2", "4", "5"}) EXPECT_EQ(folders[untouched].localMountPoint, std::nullopt);
}

TEST_F(ScriptedVolumeManagerTest, TellsListenersUntilTheyAreRemoved) {
  VolumeManager& volumes = managerOf({root_, disk_});
  volumes.addListener(*this);
  MountedFileSystem renamed = disk_, other = disk_;
  renamed.label = "Renamed";
  other.uuid = "other-uuid";
  table_.set({root_, renamed});
  EXPECT_THAT(takeEvents(1), ElementsAre("changed disk to Renamed"));
  table_.set({root_, other});
  EXPECT_THAT(takeEvents(2), ElementsAre("unmounted /mnt/disk", "mounted /mnt/disk"));
  table_.set({root_});
  EXPECT_THAT(takeEvents(1), ElementsAre("unmounted /mnt/disk"));

  volumes.removeListener(*this);
  table_.set({root_, disk_});
  while (!volumes.volumeForMountPoint("/mnt/disk")) std::this_thread::yield();
  queue_.runAndWait([] {});
  EXPECT_THAT(takeEvents(0), IsEmpty());
}

TEST_F(ScriptedVolumeManagerTest, LooksAgainAfterAMissButNotAlways) {
  VolumeManager& volumes = managerOf({root_});
  volumes.addListener(*this);
  table_.set({root_, disk_}, false);
  EXPECT_EQ(volumes.volumeForDiskIdentifier("disk-uuid")->mountPoint, "/mnt/disk");
  EXPECT_THAT(takeEvents(1), ElementsAre("mounted /mnt/disk"));

  const auto missing = volumes.volumeForMountPoint("/mnt/none");
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().isErrorWithDomain(VolumeManager::errorDomain, -2));
  EXPECT_EQ(missing.error().description(), "volume not found at mount point /mnt/none");
  EXPECT_FALSE(volumes.volumeForDiskIdentifier("none"));
  EXPECT_EQ(table_.reads(), 2);
}

TEST_F(ScriptedVolumeManagerTest, AVolumeThatStaysAfterAllIsBackAgain) {
  VolumeManager& volumes = managerOf({root_, disk_});
  volumes.addListener(*this);
  volumes.volumeWillUnmount("/mnt/disk");
  EXPECT_EQ(volumes.mountedVolumes().size(), 1u);
  EXPECT_THAT(takeEvents(2), ElementsAre("unmounted /mnt/disk", "mounted /mnt/disk"));
}

// Mounts in a namespace of its own, which ends with the process: nothing stays mounted, whatever happens.
class LoopMountTest : public VolumeManagerTest {
 protected:
  void SetUp() override {
    if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
    std::ofstream(image_).close();
    std::filesystem::resize_file(image_, 4 << 20);
    for (const std::string& point : {one_, two_}) std::filesystem::create_directory(point);
    if (!succeeds({"mkfs.ext4", "-q", "-L", "My Disk", "-U", kUUID, image_}) ||
        !succeeds({"mount", "-o", "loop", image_, one_}))
      GTEST_SKIP() << "no loop mounts here";
  }
  ~LoopMountTest() override {
    stopQueue();
    for (const std::string& point : {one_, two_}) ::umount2(point.c_str(), MNT_DETACH);
    std::filesystem::remove_all(directory_);
  }

  static constexpr auto kUUID = "0c5ba4a5-3a5e-4a3c-9f0c-1f1d6f3f9a11";
  const std::string directory_ =
      std::filesystem::canonical(createUniqueTempDirectory(testing::TempDir() + "/loop-XXXXXX").value());
  const std::string image_ = directory_ + "/image", one_ = directory_ + "/one", two_ = directory_ + "/two words";
  std::optional<SystemMountTable> table_;  // made in the new namespace
  std::optional<VolumeManager> manager_;
};

TEST_F(LoopMountTest, FollowsRealMounts) {
  VolumeManager& volumes = manager_.emplace(table_.emplace(), queue_);
  volumes.addListener(*this);
  const Volume volume = volumes.volumeForDiskIdentifier(kUUID).value();
  EXPECT_EQ(volume.mountPoint, one_);
  EXPECT_EQ(volume.volumeName, "My Disk");
  EXPECT_EQ(volume.fsTypeName, "ext4");
  EXPECT_TRUE(volume.isMountedDMG && volume.isLocallyAttachedDisk && !volume.readOnly && !volume.dontBrowse);
  EXPECT_EQ(volumes.volumeForPath(one_ + "/file").value(), volume);
  EXPECT_EQ(volumes.volumeForPath("/")->diskIdentifier, "ROOT");

  std::filesystem::create_directory(one_ + "/inner");
  ASSERT_EQ(::mount((one_ + "/inner").c_str(), two_.c_str(), nullptr, MS_BIND, nullptr), 0);
  EXPECT_THAT(takeEvents(1), ElementsAre("mounted " + two_));
  EXPECT_EQ(volumes.volumeForPath(two_)->diskIdentifier, kUUID + std::string("%2Finner"));

  ASSERT_EQ(::mount(nullptr, one_.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  EXPECT_THAT(takeEvents(1), ElementsAre("changed My Disk to My Disk"));
  EXPECT_TRUE(volumes.volumeForMountPoint(one_)->readOnly);

  ASSERT_EQ(::umount(one_.c_str()), 0);
  EXPECT_THAT(takeEvents(1), ElementsAre("unmounted " + one_));
  EXPECT_FALSE(volumes.volumeForDiskIdentifier(kUUID));
}

}  // namespace
}  // namespace kiv
