#include "kivagent/store/ActivityTable.h"

#include <fstream>

#include "kivagent/store/TestStore.h"

namespace kiv {
namespace {

using testing::ElementsAre;

class ActivityTableTest : public TestStore {
 protected:
  ActivityTableTest() { EXPECT_TRUE(database_.initializeDB()); }

  Activity insert(const std::string& uuid, const std::string& type, int64_t seconds, std::optional<int64_t> planDbId) {
    Activity activity;
    activity.uuid = uuid;
    activity.type = type;
    activity.createdDate = activity.updatedDate = dateFromSeconds(seconds);
    activity.message = "Initializing";
    activity.backupPlanDbId = planDbId;
    EXPECT_TRUE(activities_.insertActivity(activity));
    return activity;
  }
  static std::vector<std::string> uuids(const Result<std::vector<Activity>>& activities) {
    std::vector<std::string> uuids;
    for (const auto& activity : activities.value()) uuids.push_back(activity.uuid);
    return uuids;
  }
};

TEST_F(ActivityTableTest, ReadsWhatWasWritten) {
  const auto document = json::parse(R"({
    "createdTime": 1, "updatedTime": 2, "dataVersion": 3, "uuid": "4", "type": "5", "subType": "6", "message": "7",
    "countOfBytes": 8, "countOfFiles": 9, "totalBytes": 10, "totalFiles": 11, "countOfBytesUploaded": 12,
    "countOfFilesUploaded": 13, "currentFile": "14", "finishedTime": 15, "snapshotPath": "16", "aborted": true,
    "abortReason": "18", "backupSetUUID": "19", "backupPlanDbId": 20, "storageLocationDbId": 21,
    "activityLogPath": "22", "remoteActivityLogDir": "23", "errorCount": 24, "maxErrorSeverity": 0,
    "restoreFromDate": 25, "selectedKeys": ["/a", "/b c"], "restoreOption": "27", "restoreDestination": "28"})")
                            .value();
  auto activity = Activity::fromJSON(document);
  ASSERT_TRUE(activities_.insertActivity(activity));
  EXPECT_EQ(activities_.activityWithUUID("4").value().toJSON(), document);

  auto changed = document;
  for (const char* key : {"updatedTime", "countOfBytes", "countOfFiles", "totalBytes", "totalFiles",
                          "countOfBytesUploaded", "countOfFilesUploaded", "finishedTime", "errorCount"})
    changed[key] = changed[key].get<int64_t>() + 100;
  for (const char* key :
       {"message", "currentFile", "abortReason", "pauseReason", "activityLogPath", "remoteActivityLogDir"})
    changed[key] = std::string("new ") + key;
  changed["aborted"] = false;
  ASSERT_TRUE(activities_.updateActivity(Activity::fromJSON(changed)));
  EXPECT_EQ(activities_.activityWithUUID("4").value().toJSON(), changed);

  activity.uuid = "other";
  EXPECT_EQ(activities_.updateActivity(activity).error().code(), -2);
  EXPECT_EQ(activities_.activityWithUUID("other").error().description(), "activity not found");
}

TEST_F(ActivityTableTest, Lists) {
  insert("old", "backup", 100, 1);
  insert("restore", "restore", 250, std::nullopt);
  insert("tie 1", "backup", 200, 1);
  insert("tie 2", "backup", 200, 1);
  insert("other plan", "backup", 50, 2);
  auto finished = insert("finished", "backup", 40, 3);
  finished.finishedDate = dateFromSeconds(45);
  ASSERT_TRUE(activities_.updateActivity(finished));

  EXPECT_THAT(uuids(activities_.allActivities()),
              ElementsAre("restore", "tie 2", "tie 1", "old", "other plan", "finished"));
  EXPECT_THAT(uuids(activities_.allActivities(1)), ElementsAre("restore"));
  EXPECT_THAT(uuids(activities_.allActivities(0)), ElementsAre());
  EXPECT_THAT(uuids(activities_.latestBackupActivities()), ElementsAre("finished", "other plan", "tie 2", "tie 1"));

  ASSERT_TRUE(activities_.markUnfinishedActivitiesAsAborted("backup", "Agent restarted"));
  EXPECT_EQ(activities_.activityWithUUID("old").value().abortReason, "Agent restarted");
  EXPECT_FALSE(activities_.activityWithUUID("finished").value().aborted);
  EXPECT_THAT(uuids(activities_.activitiesUnfinishedOrUpdatedSince(now() + std::chrono::hours(1))),
              ElementsAre("restore"));
}

TEST_F(ActivityTableTest, ClockThatWasAheadHidesNothing) {
  insert("ahead", "backup", 1'000'000, 1);
  auto next = insert("next", "backup", 100, 1);
  next.updatedDate = dateFromSeconds(103);
  ASSERT_TRUE(activities_.updateActivity(next));
  EXPECT_THAT(uuids(activities_.latestBackupActivities()), ElementsAre("next"));
}

TEST_F(ActivityTableTest, ForgetsAfterAYear) {
  constexpr int64_t kDay = 86'400;
  const std::string log = directory_ + "/log";
  std::ofstream(log) << "Backup activity started";
  const auto insertFinished = [&](const std::string& uuid, int64_t planDbId, int64_t date) {
    auto activity = insert(uuid, "backup", date, planDbId);
    activity.finishedDate = dateFromSeconds(date + 1);
    activity.activityLogPath = uuid == "old" ? log : "";
    ASSERT_TRUE(activities_.updateActivity(activity));
    ASSERT_TRUE(activities_.insertActivityErrors({{.severity = 3}}, uuid));
  };
  insertFinished("old", 1, kDay);
  insertFinished("last of its plan", 2, kDay);
  insert("unfinished", "restore", kDay, std::nullopt);
  insertFinished("within a year", 1, 360 * kDay);
  EXPECT_EQ(activities_.allActivities()->size(), 4u);
  EXPECT_TRUE(std::filesystem::exists(log));

  insert("new", "backup", 370 * kDay, 1);
  EXPECT_THAT(uuids(activities_.allActivities()),
              ElementsAre("new", "within a year", "unfinished", "last of its plan"));
  EXPECT_TRUE(activities_.activityErrors("old")->empty());
  EXPECT_EQ(activities_.activityErrors("last of its plan")->size(), 1u);
  EXPECT_FALSE(std::filesystem::exists(log));

  Activity failed = activities_.activityWithUUID("within a year").value();
  for (const auto& [next, errorCount, stays] : {std::tuple("after the last that finished", 1'100'000, true),
                                                {"after few errors", 900'000, true},
                                                {"after many", 1'100'000, false}}) {
    failed.errorCount = errorCount;
    ASSERT_TRUE(activities_.updateActivity(failed));
    insertFinished(next, 1, 371 * kDay);
    EXPECT_EQ(activities_.activityWithUUID("within a year").has_value(), stays) << next;
  }
}

TEST_F(ActivityTableTest, KeepsTheErrors) {
  insert("A", "backup", 1, 1);
  insert("B", "backup", 2, 1);
  const Date date = dateFromSeconds(1700000000.25);
  ASSERT_TRUE(activities_.insertActivityErrors({{.severity = 3, .backupFolderUUID = "F", .createdDate = date},
                                                {.severity = 1, .errorMessage = "second", .backupFolderUUID = "F"},
                                                {.severity = 3, .backupFolderUUID = "G"}},
                                               "A"));
  EXPECT_EQ(activities_.allActivities().value().at(0).maxErrorSeverity, 0);
  EXPECT_EQ(activities_.allActivities().value().at(1).maxErrorSeverity, 3);

  const auto errors = activities_.activityErrors("A", 2).value();
  ASSERT_EQ(errors.size(), 2);
  EXPECT_EQ(errors[0].createdDate, date);
  EXPECT_EQ(errors[1].errorMessage, "second");
  EXPECT_EQ(activities_.activityErrorsSummary("A").value(),
            (Json{{"total", 3}, {"bySeverity", {{"Filtered", 1}, {"Moderate", 2}}}, {"backupFolders", 2}}));
  EXPECT_TRUE(activities_.activityErrorsSummary("B").value().is_null());
}

}  // namespace
}  // namespace kiv
