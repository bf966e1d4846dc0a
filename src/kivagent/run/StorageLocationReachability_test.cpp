#include "kivagent/run/StorageLocationReachability.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "core/io/Files.h"
#include "storage/local/FolderLocations.h"

namespace kiv {
namespace {

class FakeVolumes final : public VolumeLookup {
 public:
  Result<Volume> volumeForDiskIdentifier(const std::string& id) override {
    if (id != "ROOT") return fail("VolumeManagerErrorDomain", -2, "not mounted");
    return Volume{.mountPoint = "/"};
  }
  Result<Volume> volumeForMountPoint(const std::string&) override { return volumeForDiskIdentifier(""); }
  Result<Volume> volumeForPath(const std::string&) override { return volumeForDiskIdentifier(""); }
};

class NoStore final : public StorageLocationStore {
 public:
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }
};

class StorageLocationReachabilityTest : public testing::Test {
 protected:
  StorageLocationReachabilityTest() {
    registerFolderLocations(registry_, volumes_);
    registry_.add(ItemFSRegistry::kNetworkShare,
                  [](ItemFSRequest& request) -> Result<OpenedItemFS> { return refuse(request.location); });
    registry_.add("sftp", [](ItemFSRequest& request) -> Result<OpenedItemFS> { return refuse(request.location); });
  }
  ~StorageLocationReachabilityTest() override { std::filesystem::remove_all(directory_); }

  static std::unexpected<Error> refuse(const StorageLocation& location) {
    return fail(kPosixErrorDomain, location.username ? 80 : 60, "refused");
  }

  std::string refusalOf(const StorageLocation& location) {
    const auto answer = isStorageLocationReachable(location, services_, {}, nullptr);
    return answer ? "" : fmt::format("{} {}", answer.error().code(), answer.error().description());
  }

  const std::string directory_ = createUniqueTempDirectory(testing::TempDir() + "/reach-XXXXXX").value();
  LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(directory_).value();
  SecretStore secrets_{cryptor_, directory_};
  ItemFSRegistry registry_;
  NoStore store_;
  const StorageServices services_{registry_, secrets_, store_};
  FakeVolumes volumes_;
};

TEST_F(StorageLocationReachabilityTest, AsksEachKindInItsWay) {
  const std::string file = directory_ + "/file";
  std::ofstream(file) << "content";
  const auto folder = [](std::string path) {
    return StorageLocation{.name = "Disk", .providerType = "folder", .path = std::move(path)};
  };
  StorageLocation locked = folder("//nas/share:/x");
  locked.username = "me";
  StorageLocation withoutPassword = folder(directory_);
  withoutPassword.hasPassword = true;
  withoutPassword.dbId = 4;

  const std::pair<StorageLocation, std::string> cases[] = {
      {folder(directory_), ""},
      {folder(file), "-1 storage location not a folder: " + file},
      {folder("/no/such"), "-1 storage location not found: /no/such"},
      {folder("ROOT:/Backups"), ""},
      {folder("/:/Backups"), ""},
      {folder("/media/gone:/Backups"), "-1 volume not found for storage location Disk"},
      {folder("relative"), "-1 unexpected local-folder storage location path: relative"},
      {folder("//nas/share"), "-1 unexpected local-folder storage location path: //nas/share"},
      {folder("//nas/share:/x"), "-1 unable to connect to Disk: refused"},
      {locked, "80 refused"},
      {withoutPassword, "-2 secret not found at " + directory_ + "/secrets/storagelocation/4"},
      {{.providerType = "sftp"}, "60 refused"},
      {{.providerType = "s3", .hostname = "127.0.0.1"}, ""},
      {{.providerType = "s3"}, "-1 nil hostname argument for hostnameReachable"},
      {{.providerType = "new"}, ""},
  };
  for (const auto& [location, refusal] : cases)
    EXPECT_EQ(refusalOf(location), refusal) << location.providerType << " " << location.path.value_or("");
}

}  // namespace
}  // namespace kiv
