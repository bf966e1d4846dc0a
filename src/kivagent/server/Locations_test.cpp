#include "kivagent/server/Locations.h"

#include "agentapi/Routes.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "kivagent/server/TestServer.h"
#include "storage/sftp/TestSFTPServer.h"

namespace kiv {
namespace {

using LocationsTest = TestServer;

TEST_F(LocationsTest, EveryRequestThatAddsOneHasItsProvider) {
  int count = 0;
  for (const RouteInfo& route : allRoutes()) {
    const auto request = lastPathComponent(route.path);
    if (!request.starts_with("add") || !request.ends_with("StorageLocation")) continue;
    EXPECT_NE(Provider::addedBy(request).type, "") << request;
    ++count;
  }
  EXPECT_EQ(count, 17);
}

TEST_F(LocationsTest, AddAFolder) {
  const auto folder = std::filesystem::canonical(at("location")).string();
  const auto added = addStorageLocation(*server_, "folder", {{"path", folder}, {"name", "Disk"}});
  ASSERT_TRUE(added);
  EXPECT_EQ(added->name, "Disk");
  EXPECT_EQ(server_->locations.activeStorageLocations().value().at(0).path, added->path);

  write("location/file", "x");
  const auto listing = itemsByNameAtStorageLocation(*server_, *added->dbId, "/").value();
  EXPECT_EQ(listing["file"]["fileSize"], 1);
  EXPECT_FALSE(itemsByNameAtStorageLocation(*server_, *added->dbId, "/../source"));

  EXPECT_EQ(
      addStorageLocation(*server_, "folder", {{"diskIdentifier", "ROOT"}, {"relativePath", folder}, {"name", "D"}})
          .value()
          .path,
      "ROOT:" + folder);
}

TEST_F(LocationsTest, RefuseAFolderThatCantBeUsed) {
  std::filesystem::create_directories(at("location/a:b"));
  write("file", "x");
  for (const Json& params :
       {Json{{"path", at("missing")}}, Json{{"path", at("location/a:b")}}, Json{{"path", at("file")}},
        Json{{"path", "location"}}, Json{{"name", "Disk"}}, Json{{"diskIdentifier", "none"}, {"relativePath", "/"}}})
    EXPECT_FALSE(addStorageLocation(*server_, "folder", params)) << params;
  EXPECT_EQ(addStorageLocation(*server_, "folder", {{"path", "//nas/share:/x"}}).error().code(), -2);  // never saved
  EXPECT_TRUE(server_->locations.allStorageLocations().value().empty());
}

TEST_F(LocationsTest, ClearTheirCacheBesideWhatIsBeingDeleted) {
  const int64_t id = addLocation().dbId.value();
  const std::string cache = CachedFile::backupsCacheDirForStorageLocationDbId(id), set = stringWithRandomUUID();
  for (const std::string& name : {set, set + stringWithRandomUUID()})
    std::filesystem::create_directories(cache + "/" + name);
  EXPECT_TRUE(clearStorageLocationCache(*server_, id));
  EXPECT_FALSE(std::filesystem::exists(cache + "/" + set));
}

TEST_F(LocationsTest, AddAnSFTPServer) {
  TestSFTPServer sftp;
  const Json params{{"hostname", sftp.login().hostname},
                    {"port", sftp.login().port},
                    {"username", sftp.login().username},
                    {"privateKey", sftp.login().privateKeyPath.value()},
                    {"path", sftp.files() + "/."}};
  const auto added = addStorageLocation(*server_, "sftp", params);
  ASSERT_TRUE(added) << added.error().description();
  EXPECT_EQ(added->path, std::filesystem::canonical(sftp.files()));
  EXPECT_TRUE(itemsByNameAtStorageLocation(*server_, *added->dbId, "/"));

  EXPECT_TRUE(acceptFingerprint(*server_, *added->dbId));

  const auto password = Secret::passwordForStorageLocationDbId(*added->dbId);
  ASSERT_TRUE(updateStorageLocationCredentials(*server_, {{"storageLocationId", *added->dbId}, {"password", "new"}}));
  EXPECT_EQ(server_->secrets.load(password).value(), "new");
  EXPECT_TRUE(server_->locations.storageLocationWithDbId(*added->dbId).value().hasPassword);
  ASSERT_TRUE(updateStorageLocationCredentials(*server_, {{"storageLocationId", *added->dbId}, {"password", ""}}));
  EXPECT_EQ(server_->secrets.load(password).error().code(), -2);

  auto refused = params;
  refused["username"] = "nobody at all";
  EXPECT_FALSE(addStorageLocation(*server_, "sftp", refused));
  EXPECT_EQ(server_->locations.allStorageLocations().value().size(), 1);
}

}  // namespace
}  // namespace kiv
