#include "kivagent/store/StorageLocationTable.h"

#include <fstream>

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using testing::ElementsAre;

class StorageLocationTableTest : public TestStore {
 protected:
  StorageLocationTableTest() { EXPECT_TRUE(database_.initializeDB()); }
};

TEST_F(StorageLocationTableTest, LivesFromItsFirstSaveToItsDeletion) {
  auto location = addLocation();
  const int64_t dbId = *location.dbId;
  EXPECT_EQ(location.creationDate, location.updatedDate);
  location.name = "Disk";
  EXPECT_EQ(locations_.saveStorageLocation(location).value().creationDate, location.creationDate);

  const auto password = Secret::passwordForStorageLocationDbId(dbId);
  ASSERT_TRUE(secrets_.save(password, "secret"));
  auto plan = plans_.saveBackupPlan(newPlan("P", dbId)).value();
  EXPECT_EQ(locations_.deleteStorageLocation(dbId).error().description(),
            "Storage location is in use by active backup plans");
  EXPECT_TRUE(secrets_.load(password));
  plan.active = false;
  ASSERT_TRUE(plans_.saveBackupPlan(plan));
  events_.clear();

  ASSERT_TRUE(locations_.deleteStorageLocation(dbId));
  EXPECT_THAT(events_, ElementsAre("kivServerStorageLocationWasModified"));
  EXPECT_EQ(secrets_.load(password).error().code(), -2);
  EXPECT_TRUE(locations_.activeStorageLocations().value().empty());
  EXPECT_EQ(locations_.storageLocationWithDbId(dbId).value().name, "Disk");
  EXPECT_GT(*addLocation().dbId, dbId);
}

TEST_F(StorageLocationTableTest, RefusesWhatItCantStore) {
  EXPECT_EQ(locations_.saveStorageLocation({.active = true}).error().code(), -1);
  EXPECT_EQ(locations_.saveStorageLocation({.dbId = 7, .uuid = "L"}).error().code(), -2);
  EXPECT_EQ(locations_.deleteStorageLocation(7).error().description(), "storage location not found");
  EXPECT_EQ(locations_.kivPremiumStorageLocation().error().code(), -2);
  EXPECT_TRUE(events_.empty());
}

TEST_F(StorageLocationTableTest, RemovesAGeneratedKeyThatNobodyUses) {
  auto location = locations_.saveStorageLocation({.active = true, .uuid = "L", .providerType = "sftp"}).value();
  const auto generated = location.generatedPrivateKeyPath();
  ASSERT_TRUE(ensureParentPathExists(generated));
  const auto survives = [&](bool active, std::optional<std::string> keyPath) {
    std::ofstream(generated) << "key";
    location.active = active;
    location.privateKeyPath = std::move(keyPath);
    EXPECT_TRUE(locations_.saveStorageLocation(location));
    return std::filesystem::exists(generated);
  };
  EXPECT_TRUE(survives(true, std::nullopt));
  EXPECT_TRUE(survives(true, generated));
  EXPECT_FALSE(survives(true, "/home/a/key"));
  EXPECT_FALSE(survives(false, generated));
}

TEST_F(StorageLocationTableTest, ALocationThatWasNeverActiveKeepsItsSecrets) {
  auto location = locations_.saveStorageLocation({.uuid = "L", .providerType = "sftp"}, ChangedBy::service).value();
  const auto password = Secret::passwordForStorageLocationDbId(*location.dbId);
  ASSERT_TRUE(secrets_.save(password, "secret"));
  ASSERT_TRUE(locations_.saveStorageLocation(location, ChangedBy::service));
  EXPECT_TRUE(secrets_.load(password));
  ASSERT_TRUE(locations_.deleteSecrets(location));
  EXPECT_EQ(secrets_.load(password).error().code(), -2);
}

}  // namespace
}  // namespace kiv
