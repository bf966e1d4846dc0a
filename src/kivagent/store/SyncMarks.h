#pragma once

#include <vector>

#include "kivagent/store/ActivityTable.h"
#include "kivagent/store/BackupPlanTable.h"

// Which rows the management service has not heard of yet: a change marks them.
namespace kiv {

struct RecordsToSync {
  // All of them, the last changed first. Their syncNeeded is the mark.
  std::vector<StorageLocation> storageLocations;
  std::vector<BackupPlan> backupPlans;  // one for each backup set
  // Only those with a mark.
  std::vector<Activity> activities;
};

// May take all marks away in the same moment, so that no later change goes unnoticed.
Result<RecordsToSync> recordsToSync(ServerDatabase& database, bool clearSyncNeeded);
// Puts the marks of such records back.
Result<> setSyncNeeded(ServerDatabase& database, const RecordsToSync& records);

Result<> setSyncNeededOnAllBackupPlansAndStorageLocations(ServerDatabase& database);
Result<> clearSyncNeededOnActivities(ServerDatabase& database);

}  // namespace kiv
