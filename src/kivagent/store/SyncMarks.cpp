#include "kivagent/store/SyncMarks.h"

namespace kiv {

static Result<> executeAll(Connection& db, std::initializer_list<std::string_view> statements) {
  for (const auto sql : statements) TRY(db.execute(sql));
  return {};
}

Result<RecordsToSync> recordsToSync(ServerDatabase& database, bool clearSyncNeeded) {
  return database.inTransaction([&](Connection& db) -> Result<RecordsToSync> {
    RecordsToSync records;
    records.storageLocations = TRY(StorageLocationTable::lastChangedFirst(db));
    records.backupPlans = TRY(BackupPlanTable::lastChangedFirst(db));
    records.activities = TRY(ActivityTable::activitiesToSync(db));
    if (clearSyncNeeded)
      TRY(executeAll(db, {"UPDATE storage_locations SET sync_needed = 0 WHERE sync_needed = 1",
                          "UPDATE backup_plans SET sync_needed = 0 WHERE sync_needed = 1",
                          "UPDATE activities SET sync_needed = 0 WHERE sync_needed = 1"}));
    return records;
  });
}

Result<> setSyncNeeded(ServerDatabase& database, const RecordsToSync& records) {
  return database.inTransaction([&](Connection& db) -> Result<> {
    for (const auto& location : records.storageLocations)
      if (location.syncNeeded)
        TRY(db.execute("UPDATE storage_locations SET sync_needed = 1 WHERE id = ?", location.dbId));
    for (const auto& plan : records.backupPlans)
      if (plan.syncNeeded) TRY(db.execute("UPDATE backup_plans SET sync_needed = 1 WHERE id = ?", plan.planDbId));
    for (const auto& activity : records.activities)
      TRY(db.execute("UPDATE activities SET sync_needed = 1 WHERE uuid = ?", activity.uuid));
    return {};
  });
}

Result<> setSyncNeededOnAllBackupPlansAndStorageLocations(ServerDatabase& database) {
  return database.inTransaction([](Connection& db) {
    return executeAll(db, {"UPDATE storage_locations SET sync_needed = 1", "UPDATE backup_plans SET sync_needed = 1"});
  });
}

Result<> clearSyncNeededOnActivities(ServerDatabase& database) {
  return database.inTransaction(
      [](Connection& db) { return executeAll(db, {"UPDATE activities SET sync_needed = 0 WHERE sync_needed = 1"}); });
}

}  // namespace kiv
