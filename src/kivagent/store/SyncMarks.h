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

// Takes all marks away in the same moment, so that no later change goes unnoticed.
Result<RecordsToSync> recordsToSync(ServerDatabase& database);
// Puts back the marks of what was read before and did not reach the service.
void setSyncNeeded(RecordsToSync& records, RecordsToSync unsent);

Result<> setSyncNeededOnAllBackupPlansAndStorageLocations(ServerDatabase& database);
Result<> clearSyncNeededOnActivities(ServerDatabase& database);

// The record that a UUID stands for: the active one, else the oldest. Restores that the management service asks for
// leave others behind. Null when there is none.
const StorageLocation* locationWithUUID(const std::vector<StorageLocation>& locations,
                                        const std::optional<std::string>& uuid);

}  // namespace kiv
