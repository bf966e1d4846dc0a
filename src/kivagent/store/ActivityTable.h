#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kivagent/activity/ActivityErrorRecorder.h"
#include "kivagent/store/ServerDatabase.h"
#include "model/Activity.h"

namespace kiv {

// The jobs that clients see, and their errors. Any thread.
class ActivityTable final : public ActivityErrorStore {
 public:
  explicit ActivityTable(ServerDatabase& database) : database_(database) {}

  // Each new activity replaces up to two that are more than a year older, with their errors and logs. Where errors take
  // much room, backups with many go sooner. The last one of each plan stays.
  Result<> insertActivity(const Activity& activity);
  Result<> updateActivity(const Activity& activity);  // the row with its UUID
  Result<> markUnfinishedActivitiesAsAborted(std::string_view type, const std::string& reason = "aborted");

  // Newest first, with their highest error severity.
  Result<std::vector<Activity>> allActivities(std::optional<int64_t> limit = {});
  Result<std::vector<Activity>> latestBackupActivities();                       // of each plan; a tie gives both
  Result<Activity> activityWithUUID(const std::string& uuid);                   // -2 "activity not found"
  Result<std::vector<Activity>> activitiesUnfinishedOrUpdatedSince(Date date);  // in row order

  Result<> insertActivityErrors(const std::vector<ActivityError>& errors, const std::string& activityUUID) override;
  Result<std::vector<ActivityError>> activityErrors(const std::string& activityUUID, std::optional<int64_t> limit = {});
  Result<Json> activityErrorsSummary(const std::string& activityUUID);  // null without errors

  static Result<std::vector<Activity>> activitiesToSync(Connection& db);  // in row order

 private:
  ServerDatabase& database_;
};

}  // namespace kiv
