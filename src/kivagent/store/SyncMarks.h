#pragma once

#include <vector>

#include "kivagent/store/ActivityTable.h"
#include "kivagent/store/BackupPlanTable.h"

// Each change of a row marks it, until the management service has heard of the change.
namespace kiv {

struct RecordsToSync {
  // All locations and plans, the last changed first. Their syncNeeded is the mark.
  std::vector<StorageLocation> storageLocations;
  std::vector<BackupPlan> backupPlans;  // one for each backup set
  // Only the activities with a mark.
  std::vector<Activity> activities;
};

// Reads the records and takes all marks away in one transaction, so that no later change goes unnoticed.
Result<RecordsToSync> takeRecordsToSync(ServerDatabase& database);
// Marks again what was read earlier and did not reach the service.
void setSyncNeeded(RecordsToSync& records, RecordsToSync unsent);

Result<> setSyncNeededOnAllBackupPlansAndStorageLocations(ServerDatabase& database);
Result<> clearSyncNeededOnActivities(ServerDatabase& database);

// The location that a UUID stands for: the active one, else the oldest. There may be more of them, left by restores
// that the management service has asked for. Null when there is none.
const StorageLocation* locationWithUUID(const std::vector<StorageLocation>& locations,
                                        const std::optional<std::string>& uuid);

}  // namespace kiv
