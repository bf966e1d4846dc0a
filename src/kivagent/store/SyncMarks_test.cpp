#include "kivagent/store/SyncMarks.h"

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using SyncMarksTest = TestStore;

TEST_F(SyncMarksTest, TellWhatTheServiceMustHear) {
  ASSERT_TRUE(database_.initializeDB());
  const auto location = addLocation();
  const auto plan = plans_.saveBackupPlan(newPlan("P", *location.dbId)).value();
  ASSERT_TRUE(activities_.insertActivity({.uuid = "A", .type = "backup", .message = "Initializing"}));
  const auto marks = [&](bool clear) {
    const auto records = recordsToSync(database_, clear).value();
    EXPECT_EQ(records.storageLocations.size(), 1);
    EXPECT_EQ(records.backupPlans.size(), 1);
    return std::tuple(records.storageLocations.at(0).syncNeeded, records.backupPlans.at(0).syncNeeded,
                      records.activities.size());
  };
  const auto before = recordsToSync(database_, false).value();
  EXPECT_EQ(marks(true), std::tuple(true, true, 1));
  EXPECT_EQ(marks(true), std::tuple(false, false, 0));

  ASSERT_TRUE(setSyncNeeded(database_, before));
  EXPECT_EQ(marks(false), std::tuple(true, true, 1));
  ASSERT_TRUE(clearSyncNeededOnActivities(database_));
  EXPECT_EQ(marks(true), std::tuple(true, true, 0));
  ASSERT_TRUE(setSyncNeededOnAllBackupPlansAndStorageLocations(database_));
  EXPECT_EQ(marks(true), std::tuple(true, true, 0));

  ASSERT_TRUE(plans_.setLastBackedUp(*plan.planDbId, now()));
  EXPECT_EQ(marks(false), std::tuple(false, true, 0));
}

}  // namespace
}  // namespace kiv
