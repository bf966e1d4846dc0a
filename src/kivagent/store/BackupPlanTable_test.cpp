#include "kivagent/store/BackupPlanTable.h"

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using testing::ElementsAre;

class BackupPlanTableTest : public TestStore {
 protected:
  BackupPlanTableTest() {
    EXPECT_TRUE(database_.initializeDB());
    locationDbId_ = *addLocation().dbId;
    events_.clear();
  }
  BackupPlan add(const std::string& planUUID) {
    return plans_.saveBackupPlan(newPlan(planUUID, locationDbId_)).value();
  }
  static std::vector<std::string> uuids(const Result<std::vector<BackupPlan>>& plans) {
    std::vector<std::string> uuids;
    for (const auto& plan : plans.value()) uuids.push_back(plan.planUUID);
    return uuids;
  }

  int64_t locationDbId_ = 0;
};

TEST_F(BackupPlanTableTest, SavesPlans) {
  const auto plan = add("P");
  add("Q");
  EXPECT_THAT(uuids(plans_.activeBackupPlans()), ElementsAre("P", "Q"));
  EXPECT_FALSE(plan.lastBackedUp);

  // A run changes its plan without being restarted.
  ASSERT_TRUE(plans_.changeBackupPlan(*plan.planDbId, [](BackupPlan& p) { p.backupSetIsInitialized = true; }));
  const Date date = dateFromSeconds(1700000000);
  ASSERT_TRUE(plans_.setLastBackedUp(*plan.planDbId, date));
  EXPECT_THAT(events_, ElementsAre("added P", "added Q"));

  // The clock was ahead.
  ASSERT_TRUE(plans_.setLastBackedUp(*plan.planDbId, now() + std::chrono::hours(1)));
  ASSERT_TRUE(
      plans_.changeBackupPlan(*plan.planDbId, [](BackupPlan& p) { p.creationDate = now() + std::chrono::hours(1); }));
  ASSERT_TRUE(plans_.correctFutureDates());
  const auto corrected = plans_.backupPlanWithDbId(*plan.planDbId).value();
  EXPECT_LE(corrected.lastBackedUp, now());
  EXPECT_LE(corrected.creationDate, now());
  ASSERT_TRUE(plans_.setLastBackedUp(*plan.planDbId, date));

  auto olderCopy = plan;
  olderCopy.name = "New name";
  olderCopy.isEncrypted = true;
  const auto saved = plans_.saveBackupPlan(olderCopy).value();
  EXPECT_EQ(saved.name, "New name");
  EXPECT_TRUE(saved.backupSetIsInitialized);
  EXPECT_FALSE(saved.isEncrypted);
  EXPECT_EQ(saved.lastBackedUp, date);
  EXPECT_EQ(saved.creationDate, plan.creationDate);
  EXPECT_EQ(events_.back(), "modified P");

  auto refused = plan;
  refused.planUUID = "Q";
  EXPECT_EQ(plans_.saveBackupPlan(refused).error().description(), "changing the planUUID is not allowed");
  refused = plan;
  refused.storageLocationDbId = 77;
  EXPECT_EQ(plans_.saveBackupPlan(refused).error().description(), "changing the storage location is not allowed");
  EXPECT_EQ(plans_.backupPlanWithDbId(77).error().description(), "backup plan not found");
  EXPECT_EQ(plans_.validateNoActiveBackupPlan("P", locationDbId_).error().code(), -1);
  EXPECT_TRUE(plans_.validateNoActiveBackupPlan("P", 77));
  auto other = locations_.storageLocationWithDbId(locationDbId_).value();
  other.dbId.reset();
  EXPECT_FALSE(plans_.validateNoActiveBackupPlan("P", *locations_.saveStorageLocation(other)->dbId))
      << "the same place";
  other.path = "/elsewhere";
  EXPECT_TRUE(plans_.validateNoActiveBackupPlan("P", *locations_.saveStorageLocation(other)->dbId));
}

TEST_F(BackupPlanTableTest, APlanWhoseKeyCantBeStoredIsNotAdded) {
  const auto added = plans_.insertBackupPlan(newPlan("P", locationDbId_), [](int64_t) { return fail("Test", 5, ""); });
  EXPECT_EQ(added.error().code(), 5);
  EXPECT_TRUE(plans_.allBackupPlans().value().empty());
  EXPECT_TRUE(events_.empty());
}

TEST_F(BackupPlanTableTest, ADeletedPlanLosesItsKeyAndGivesWayToANewOne) {
  auto plan = add("P");
  const auto key = Secret::derivedEncryptionKeyForBackupPlanDbId(*plan.planDbId);
  ASSERT_TRUE(secrets_.save(key, "secret"));
  plan.active = false;
  ASSERT_TRUE(plans_.saveBackupPlan(plan));
  EXPECT_EQ(events_.back(), "modified P");
  EXPECT_EQ(secrets_.load(key).error().code(), -2);
  EXPECT_FALSE(plans_.allBackupPlans().value().at(0).active);
  EXPECT_TRUE(plans_.validateNoActiveBackupPlan("P", locationDbId_));

  add("P");
  add("Q");
  EXPECT_THAT(uuids(plans_.allBackupPlans()), ElementsAre("P", "Q"));
  EXPECT_TRUE(plans_.allBackupPlans().value().at(0).active);
}

TEST_F(BackupPlanTableTest, ASaveIsCarriedThroughWhenKeysCantBeDeleted) {
  auto plan = add("P");
  std::filesystem::create_directories(directory_ + "/secrets/backupplanderivedencryptionkey/1/x");
  plan.active = false;
  EXPECT_FALSE(plans_.saveBackupPlan(plan));
  EXPECT_FALSE(plans_.backupPlanWithDbId(*plan.planDbId).value().active);
  EXPECT_EQ(events_.back(), "modified P");
}

TEST_F(BackupPlanTableTest, PlansEndWithTheirStorageLocation) {
  add("P");
  ASSERT_TRUE(plans_.saveBackupPlan(newPlan("gone", 77)));
  ASSERT_TRUE(plans_.deactivateBackupPlansWithInactiveStorageLocations());
  EXPECT_THAT(uuids(plans_.activeBackupPlans()), ElementsAre("P"));
}

}  // namespace
}  // namespace kiv
