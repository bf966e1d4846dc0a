#pragma once

#include "kivagent/server/KivServer.h"

// What clients are told of plans and storage locations beyond their documents. Any thread but the main queue.
namespace kiv {

Json backupPlanJSONWithStoredSize(KivServer& server, const BackupPlan& plan);
Json storedSizeJSONForBackupPlan(KivServer& server, const BackupPlan& plan);
// By its schedule, which need not be saved yet.
Result<Json> nextBackupTimeJSON(KivServer& server, const BackupPlan& plan);
Result<Json> statsJSON(KivServer& server);
// By the names of the sets' directories: what each backup set at the location is.
Result<Json> backupSummariesByBackupSetUUID(KivServer& server, StorageLocation location);

}  // namespace kiv
