#include "kivagent/store/SyncMarks.h"

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using SyncMarksTest = TestStore;

TEST_F(SyncMarksTest, TellWhatTheServiceMustHear) {
  ASSERT_TRUE(database_.initializeDB());
  auto location = addLocation();
  auto plan = plans_.saveBackupPlan(newPlan("P", *location.dbId)).value();
  ASSERT_TRUE(activities_.insertActivity({.uuid = "A", .type = "backup", .message = "Initializing"}));
  const auto marks = [](const RecordsToSync& records) {
    EXPECT_EQ(records.storageLocations.size(), 1);
    EXPECT_EQ(records.backupPlans.size(), 1);
    return std::tuple(records.storageLocations.at(0).syncNeeded, records.backupPlans.at(0).syncNeeded,
                      records.activities.size());
  };
  const auto first = takeRecordsToSync(database_).value();
  EXPECT_EQ(marks(first), std::tuple(true, true, 1));
  auto records = takeRecordsToSync(database_).value();
  EXPECT_EQ(marks(records), std::tuple(false, false, 0));

  // The first request failed, and the activity has changed since.
  ASSERT_TRUE(activities_.updateActivity({.uuid = "A", .type = "backup", .message = "Backing up"}));
  records = takeRecordsToSync(database_).value();
  setSyncNeeded(records, first);
  EXPECT_EQ(marks(records), std::tuple(true, true, 1));
  EXPECT_EQ(records.activities.at(0).message, "Backing up");

  // Changes that come from the service have no mark.
  location.name = plan.name = "New name";
  ASSERT_TRUE(locations_.saveStorageLocation(location, ChangedBy::service));
  ASSERT_TRUE(plans_.saveBackupPlan(plan, ChangedBy::service));
  EXPECT_EQ(marks(takeRecordsToSync(database_).value()), std::tuple(false, false, 0));
  ASSERT_TRUE(plans_.setLastBackedUp(*plan.planDbId, now()));
  EXPECT_EQ(marks(takeRecordsToSync(database_).value()), std::tuple(false, true, 0));

  ASSERT_TRUE(activities_.updateActivity({.uuid = "A", .type = "backup"}));
  ASSERT_TRUE(clearSyncNeededOnActivities(database_));
  ASSERT_TRUE(setSyncNeededOnAllBackupPlansAndStorageLocations(database_));
  EXPECT_EQ(marks(takeRecordsToSync(database_).value()), std::tuple(true, true, 0));
}

}  // namespace
}  // namespace kiv
