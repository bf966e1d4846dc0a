#include "storage/shares/NetworkVolumes.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/TestRoot.h"
#include "core/io/Files.h"
#include "storage/StorageLocationFS.h"
#include "storage/shares/ShareLocations.h"
#include "storage/shares/TestShare.h"

namespace kiv {
namespace {

class NetworkVolumesTest : public testing::Test, public StorageLocationStore {
 protected:
  ~NetworkVolumesTest() override { std::filesystem::remove_all(directory_); }
  Result<StorageLocation> saveStorageLocation(const StorageLocation& location) override { return location; }

  static Result<bool> unused(const std::string&) { return false; }
  static Result<bool> used(const std::string&) { return true; }
  std::optional<std::string> passwordOf(const std::string& uncPath) {
    const auto password = secrets_.load(Secret::passwordForUNCPath(uncPath));
    return password ? std::optional(*password) : std::nullopt;
  }
  void write(const std::string& name, std::string_view text) {
    ASSERT_TRUE(ensureDirectoryExists(directory_));
    ASSERT_TRUE(writeAtomically(directory_ + "/" + name, bytesOf(text), 0600));
  }

  const std::string directory_ = KivAgentConstants::shared().applicationSupportDir + "/networkvolumes";
  const LocalKeyCryptor cryptor_ = LocalKeyCryptor::open(kTestRoot.directory).value();
  const SecretStore secrets_{cryptor_, kTestRoot.directory};
  TestShare share_;
  NetworkVolumes volumes_{secrets_, share_};
};

TEST_F(NetworkVolumesTest, KeepsRecordsAndPasswords) {
  EXPECT_TRUE(volumes_.allExisting()->empty());
  ASSERT_TRUE(volumes_.save({.uncPath = "//nas/photos", .username = "home\\me", .password = "secret"}));
  const std::string text(textOf(contentsOfFile(directory_ + "/__nas_photos").value()));
  EXPECT_EQ(json::parse(text).value(),
            Json({{"protocol", "smb"}, {"uncPath", "//nas/photos"}, {"username", "home\\me"}, {"hasPassword", true}}));
  EXPECT_EQ(passwordOf("//nas/photos"), "secret");

  ASSERT_TRUE(volumes_.save({.uncPath = "//nas/photos", .username = ""}));
  EXPECT_EQ(volumes_.existing("//nas/photos")->username, std::nullopt);
  EXPECT_FALSE(volumes_.existing("//nas/photos")->hasPassword);
  EXPECT_EQ(passwordOf("//nas/photos"), std::nullopt);
  EXPECT_FALSE(volumes_.save({.uncPath = "//nas/../x"}));

  // "//nas_photos" and "//nas/photos" have the same file, but are different shares.
  EXPECT_TRUE(volumes_.existing("//nas_photos").error().isNotFound());
  EXPECT_TRUE(volumes_.remove("//nas_photos", unused));
  EXPECT_EQ(volumes_.remove("//nas/photos", used).error().code(), -1);
  EXPECT_EQ(volumes_.allExisting()->size(), 1);
  EXPECT_TRUE(volumes_.remove("//nas/photos", unused));
  EXPECT_TRUE(volumes_.allExisting()->empty());
}

TEST_F(NetworkVolumesTest, ReadsWhatOthersLeft) {
  write("__nas_old", R"({"protocol": "smb", "uncPath": "\\\\nas\\old"})");
  write(std::string(kTemporaryPrefix) + "1", "{");
  EXPECT_EQ(volumes_.existing("//nas/old")->uncPath, "//nas/old");
  EXPECT_EQ(volumes_.allExisting()->size(), 1);
  for (const char* damaged : {"{", "[]", R"({"protocol": "smb", "uncPath": 1})"}) {
    write("__nas_new", damaged);
    EXPECT_FALSE(volumes_.allExisting()) << damaged;
  }
  EXPECT_TRUE(volumes_.remove("//nas/new", unused));
  EXPECT_TRUE(volumes_.allExisting());
}

TEST_F(NetworkVolumesTest, HoldStorageLocations) {
  if (!share_.isPossible) GTEST_SKIP() << TestShare::kImpossible;
  ItemFSRegistry registry;
  registerShareLocations(registry, volumes_);
  const StorageServices services{registry, secrets_, *this};
  const auto open = [&](const std::string& path) {
    StorageLocation location{.providerType = "folder", .path = path};
    return StorageLocationFS::open(location, services, nullptr);
  };
  EXPECT_TRUE(open("//nas/photos:/Backups").error().isNotFound());
  ASSERT_TRUE(volumes_.save({.uncPath = "//nas/photos", .password = "wrong"}));
  EXPECT_EQ(open("//nas/photos:/Backups").error().code(), 80);
  EXPECT_EQ(open("//nas/photos").error().description(),
            "unexpected network-volume storage location path: //nas/photos");

  ASSERT_TRUE(volumes_.save({.uncPath = "//nas/photos", .password = "secret"}));
  const auto slfs = open("//nas/photos:/Backups").value();
  EXPECT_EQ(slfs.pathPrefix(), "//nas/photos/Backups");
  EXPECT_EQ(slfs.provider().number, 13);
  EXPECT_TRUE(slfs.usesTempFiles());
  EXPECT_TRUE(slfs.cachesPacksLocally());
  ASSERT_TRUE(slfs.createFile(bytesOf("x"), "/plan/a", {}, {}, nullptr, nullptr));
  const auto volume = volumes_.acquire("//nas/photos").value();
  EXPECT_TRUE(std::filesystem::exists(volume->mountPoint() + "/Backups/plan/a"));
  EXPECT_TRUE(std::filesystem::exists(volume->mountPoint() + "/Backups/temp"));
  EXPECT_TRUE(open("//nas/photos:")->createFile(bytesOf("x"), "/a", {}, {}, nullptr, nullptr));
}

}  // namespace
}  // namespace kiv
