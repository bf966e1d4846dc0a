#include "kivagent/run/SourceVolumes.h"

#include <gmock/gmock.h>

#include "kivagent/run/TestRun.h"

namespace kiv {
namespace {

using testing::HasSubstr;

using SourceVolumes = TestRun;

TEST_F(SourceVolumes, FindTheCurrentPlaceOfAFolder) {
  mountTable.mounted = {{.mountPoint = "/"}, {.mountPoint = "/mnt/disk", .source = "a", .uuid = "disk"}};
  VolumeManager& volumes = run().environment.volumes;
  const auto place = [&](BackupFolderPlan folder) {
    folder = withCurrentPlace(std::move(folder), volumes);
    return fmt::format("{}|{}|{}|{}", folder.localPath.value_or("-"), folder.localMountPoint.value_or("-"),
                       folder.diskIdentifier.value_or("-"), folder.relativePath.value_or("-"));
  };
  // Known by its disk: the path follows.
  EXPECT_EQ(place({.useDiskIdentifier = true,
                   .localPath = "/old/a/b",
                   .localMountPoint = "/old",
                   .diskIdentifier = "disk",
                   .relativePath = "/a/b"}),
            "/mnt/disk/a/b|/mnt/disk|disk|/a/b");
  EXPECT_EQ(place({.useDiskIdentifier = true, .localPath = "/old/a", .diskIdentifier = "gone", .relativePath = "/a"}),
            "/old/a|-|gone|/a");
  // Known by its path: the disk follows.
  EXPECT_EQ(place({.localPath = "/mnt/disk/a", .localMountPoint = "/mnt/disk", .diskIdentifier = "other"}),
            "/mnt/disk/a|/mnt/disk|disk|/a");
  EXPECT_EQ(place({.localPath = "/mnt/disk", .relativePath = "/a"}), "/mnt/disk|/mnt/disk|disk|");
  EXPECT_EQ(place({.localPath = "/mnt/diskette", .localMountPoint = "/mnt/diskette", .diskIdentifier = "other"}),
            "/mnt/diskette|/mnt/diskette|other|-");
  // The volume that holds a mount point is not the one that belongs there.
  EXPECT_EQ(place({.localPath = "/mnt/disk/inner/a", .localMountPoint = "/mnt/disk/inner", .diskIdentifier = "other"}),
            "/mnt/disk/inner/a|/mnt/disk/inner|other|-");
  EXPECT_EQ(place({.localPath = "/home", .localMountPoint = "/mnt/disk", .diskIdentifier = "disk"}),
            "/home|/|ROOT|/home");
  EXPECT_EQ(place({.localPath = "//server/share"}), "//server/share|-|-|-");
  EXPECT_EQ(place({.allDrives = true, .localPath = "/mnt/disk"}), "/mnt/disk|-|-|-");
}

TEST(SourceVolume, IsLeftOutWhereItHoldsTheBackups) {
  const Volume disk{.diskIdentifier = "ID", .mountPoint = "/mnt/disk"},
      root{.diskIdentifier = "ROOT", .mountPoint = "/"};
  for (const auto& [path, volume, choice] :
       std::vector<std::tuple<std::string, Volume, DriveChoice>>{{"ID:/", disk, DriveChoice::holdsBackups},
                                                                 {"/mnt/disk:/", disk, DriveChoice::holdsBackups},
                                                                 {"/mnt/disk:/folder", disk, DriveChoice::included},
                                                                 {"/mnt/disk2:/", disk, DriveChoice::included},
                                                                 {"/:/", root, DriveChoice::holdsBackups},
                                                                 {"/:/mnt/disk", disk, DriveChoice::included}})
    EXPECT_EQ(choiceOfDrive({}, volume, {.providerType = "folder", .path = path}), choice) << path;
}

TEST_F(SourceVolumes, AllDrivesKeepTheirFolders) {
  const std::string disk = kTestRoot.directory + "/disk", absent = kTestRoot.directory + "/absent";
  std::filesystem::create_directory(disk);
  mountTable.mounted = {{.mountPoint = "/"},
                        {.mountPoint = disk, .source = "a", .uuid = "disk", .label = "Disk"},
                        {.mountPoint = "/usr", .source = "b", .uuid = "excluded", .label = "Excluded"},
                        {.mountPoint = "/etc", .source = "c", .uuid = "backups", .label = "Backups"},
                        {.mountPoint = "/var", .source = "d", .type = "smbfs"},
                        {.mountPoint = "/tmp", .source = "e", .isHidden = true},
                        {.mountPoint = absent, .source = "f"}};
  request.storageLocation.path = "backups:/";
  request.plan.backupFolderPlansByUUID["ALL"] = {.allDrives = true,
                                                 .backupFolderUUID = "ALL",
                                                 .wildcardExcludes = {"*.tmp"},
                                                 .excludedDrives = {{{"diskIdentifier", "excluded"}}},
                                                 .blobStorageClass = "STANDARD"};
  auto& run = this->run();
  const auto store = [&](const BackupFolderInfo& info) {
    const std::string text = json::write(info.toJSON());
    fs->files[at("backupfolders/" + info.uuid + "/backupfolder.json")] = Bytes(text.begin(), text.end());
  };
  BackupFolderInfo info{
      .uuid = "A", .storageClass = "GLACIER", .localMountPoint = "/old", .diskIdentifier = "disk", .localPath = "/old"};
  store(info);
  info.uuid = "B";
  info.storageClass = "STANDARD";
  info.localPath = "/old/part";
  store(info);
  info.uuid = "C";
  info.localPath = "/old";
  store(info);
  fs->files[at("backupfolders/EMPTY/other")] = {};

  const auto plan = expandedBackupPlan(run, prepared);
  ASSERT_TRUE(plan) << plan.error().description();
  const auto& folders = plan->backupFolderPlansByUUID;
  ASSERT_EQ(folders.size(), 2u);
  ASSERT_TRUE(folders.contains("C"));
  const BackupFolderPlan& folder = folders.at("C");
  EXPECT_EQ(folder.localPath, disk);
  EXPECT_EQ(folder.relativePath, "/");
  EXPECT_EQ(folder.diskIdentifier, "disk");
  EXPECT_TRUE(folder.useDiskIdentifier);
  EXPECT_FALSE(folder.allDrives);
  EXPECT_EQ(folder.wildcardExcludes, std::vector<std::string>{"*.tmp"});
  EXPECT_THAT(logText(), HasSubstr("Not backing up volume because the plan excludes it: Excluded"));
  EXPECT_THAT(logText(), HasSubstr("Not including storage-location volume Backups in all-drives backup"));

  // A copy of the disk is mounted, too. The folder stays with the place that it was made for.
  const std::string copy = kTestRoot.directory + "/copy";
  std::filesystem::create_directory(copy);
  mountTable.mounted.push_back({.mountPoint = copy, .source = "g", .uuid = "disk", .label = "Copy"});
  EXPECT_FALSE(run.environment.volumes.volumeForMountPoint("/not there"));  // which reads the table again
  info.localPath = info.localMountPoint = copy;
  store(info);
  const auto both = expandedBackupPlan(run, prepared);
  ASSERT_TRUE(both) << both.error().description();
  std::map<std::string, std::string> places;
  for (const auto& [uuid, each] : both->backupFolderPlansByUUID)
    places[each.localPath.value()] =
        volumeOfFolder(each, run.environment.volumes)->mountPoint + (uuid == "C" ? " C" : "");
  EXPECT_EQ(places, (std::map<std::string, std::string>{{"/", "/"}, {disk, disk}, {copy, copy + " C"}}));

  const std::string encrypted = "KIVO and more";
  fs->files[at("backupfolders/C/backupfolder.json")] = Bytes(encrypted.begin(), encrypted.end());
  EXPECT_EQ(expandedBackupPlan(run, prepared).error().code(), -46);
  prepared.plan.backupFolderPlansByUUID["MORE"] = {};
  EXPECT_THAT(expandedBackupPlan(run, prepared).error().description(), HasSubstr("plus additional folders"));
}

}  // namespace
}  // namespace kiv
