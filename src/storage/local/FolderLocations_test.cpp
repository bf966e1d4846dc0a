#include "storage/local/FolderLocations.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/io/Files.h"
#include "platform/TestMounts.h"
#include "storage/StorageLocationFS.h"

namespace kiv {
namespace {

// Locations on a volume inside which another one is mounted.
class FolderLocations : public testing::Test, public VolumeLookup, public StorageLocationStore {
 protected:
  FolderLocations() { registerFolderLocations(registry_, *this); }
  void SetUp() override {
    if (!keepMountsToOurselves()) GTEST_SKIP() << "no right to mount";
    mountAt(directory_);
    std::filesystem::create_directories(volume_);
  }
  void TearDown() override {
    ::umount2(directory_.c_str(), MNT_DETACH);
    std::filesystem::remove_all(directory_);
  }
  static void mountAt(const std::string& path) { ASSERT_EQ(::mount("kivtest", path.c_str(), "tmpfs", 0, nullptr), 0); }

  Result<Volume> volumeForDiskIdentifier(const std::string& diskIdentifier) override {
    if (diskIdentifier != "disk1") return fail("VolumeManagerErrorDomain", -2, "not mounted");
    return Volume{.mountPoint = volume_};  // even if it was unmounted a moment ago
  }
  Result<Volume> volumeForMountPoint(const std::string&) override { return Volume(); }
  Result<Volume> volumeForPath(const std::string&) override { return Volume(); }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override {
    saved_ = location;
    return location;
  }
  Result<StorageLocationFS> open(const std::string& path) {
    StorageLocation location{.dbId = 1, .name = "mine", .providerType = "folder", .path = path};
    return StorageLocationFS::open(location, services_, nullptr);
  }

  std::string directory_ =
      std::filesystem::canonical(createUniqueTempDirectory(testing::TempDir() + "/kivXXXXXX").value());
  std::string volume_ = directory_ + "/volume";
  LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  SecretStore secrets_{cryptor_, directory_};
  ItemFSRegistry registry_;
  StorageServices services_{registry_, secrets_, *this};
  std::optional<StorageLocation> saved_;
};

TEST_F(FolderLocations, AreFoundByVolume) {
  mountAt(volume_);
  for (const auto& path : {std::string("disk1:/Backups"), volume_ + ":/Backups"}) {
    const auto slfs = open(path).value();
    EXPECT_EQ(slfs.pathPrefix(), volume_ + "/Backups");
    EXPECT_EQ(slfs.provider().number, 13);
    EXPECT_TRUE(slfs.usesTempFiles());
    EXPECT_FALSE(slfs.cachesPacksLocally());
    ASSERT_TRUE(slfs.createFile(bytesOf("x"), "/plan/a", {}, {}, nullptr, nullptr));
    EXPECT_TRUE(std::filesystem::exists(volume_ + "/Backups/plan/a"));
    EXPECT_TRUE(std::filesystem::is_directory(volume_ + "/Backups/temp"));
  }
  EXPECT_FALSE(saved_);
  EXPECT_EQ(open("disk2:/Backups").error().description(), "volume not found for storage location mine");
  ASSERT_EQ(::umount(volume_.c_str()), 0);
  for (const auto& path : {std::string("disk1:/Backups"), volume_ + ":/Backups"})
    EXPECT_EQ(open(path).error().description(), "volume not found for storage location mine");
  EXPECT_EQ(open("a:b:c").error().description(), "unexpected local-folder storage location path: a:b:c");
}

TEST_F(FolderLocations, PlainPathsAreRewritten) {
  mountAt(volume_);
  std::filesystem::create_directory(volume_ + "/Backups");
  std::filesystem::create_directory(directory_ + "/other");
  std::filesystem::create_symlink(volume_ + "/Backups", directory_ + "/link");
  const std::pair<std::string, std::string> cases[] = {
      {volume_ + "/Backups", volume_ + ":/Backups"},
      {volume_, volume_ + ":/"},
      {directory_ + "/link", volume_ + ":/Backups"},
      {directory_ + "/other", directory_ + ":/other"},
  };
  for (const auto& [path, rewritten] : cases) {
    EXPECT_EQ(open(path)->pathPrefix(), std::filesystem::canonical(path)) << path;
    EXPECT_EQ(saved_->path, rewritten);
  }
  EXPECT_EQ(open(volume_ + "/none").error().description(), "Storage location " + volume_ + "/none not found");
}

TEST_F(FolderLocations, FollowTheirFolderToAnotherVolume) {
  const std::string path = directory_ + ":/volume/Backups", link = directory_ + ":/link";
  std::filesystem::create_symlink(volume_ + "/Backups", directory_ + "/link");
  EXPECT_TRUE(open(path));
  EXPECT_FALSE(saved_);
  mountAt(volume_);
  EXPECT_EQ(open(path).error().code(), code::kNotMounted);
  EXPECT_FALSE(saved_) << "the volume only hides the folder";
  std::filesystem::create_directory(volume_ + "/Backups");
  for (const auto& each : {path, link}) {
    EXPECT_EQ(open(each)->pathPrefix(), volume_ + "/Backups");
    EXPECT_EQ(std::exchange(saved_, {})->path, volume_ + ":/Backups");
  }
}

}  // namespace
}  // namespace kiv
