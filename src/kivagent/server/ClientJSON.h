#pragma once

#include "kivagent/server/KivServer.h"

// What clients are told of plans and storage locations beyond their documents. Any thread but the main queue.
namespace kiv {

Json backupPlanJSONWithStoredSize(KivServer& server, const BackupPlan& plan);
Json storedSizeJSONForBackupPlan(KivServer& server, const BackupPlan& plan);
// The next start by the plan's schedule, which need not be saved yet.
Result<Json> nextBackupTimeJSON(KivServer& server, const BackupPlan& plan);
Result<Json> statsJSON(KivServer& server);
// Describes each backup set at the location, by the name of its directory.
Result<Json> backupSummariesByBackupSetUUID(KivServer& server, StorageLocation location);

}  // namespace kiv
