#include "kivagent/store/SyncMarks.h"

#include <set>
#include <utility>

namespace kiv {

static Result<> executeAll(Connection& db, std::initializer_list<std::string_view> statements) {
  for (const auto sql : statements) TRY(db.execute(sql));
  return {};
}

Result<RecordsToSync> takeRecordsToSync(ServerDatabase& database) {
  return database.inTransaction([&](Connection& db) -> Result<RecordsToSync> {
    RecordsToSync records;
    records.storageLocations = TRY(StorageLocationTable::lastChangedFirst(db));
    records.backupPlans = TRY(BackupPlanTable::lastChangedFirst(db));
    records.activities = TRY(ActivityTable::activitiesToSync(db));
    TRY(executeAll(db, {"UPDATE storage_locations SET sync_needed = 0 WHERE sync_needed = 1",
                        "UPDATE backup_plans SET sync_needed = 0 WHERE sync_needed = 1",
                        "UPDATE activities SET sync_needed = 0 WHERE sync_needed = 1"}));
    return records;
  });
}

void setSyncNeeded(RecordsToSync& records, RecordsToSync unsent) {
  for (const auto& before : unsent.storageLocations)
    for (auto& location : records.storageLocations)
      if (location.dbId == before.dbId) location.syncNeeded |= before.syncNeeded;
  for (const auto& before : unsent.backupPlans)
    for (auto& plan : records.backupPlans)
      if (plan.planDbId == before.planDbId) plan.syncNeeded |= before.syncNeeded;
  // An activity that has changed since was read again, and replaces the unsent one.
  std::set<std::string> read;
  for (const auto& activity : records.activities) read.insert(activity.uuid);
  std::erase_if(unsent.activities, [&](const auto& activity) { return read.contains(activity.uuid); });
  records.activities.insert(records.activities.begin(), std::move_iterator(unsent.activities.begin()),
                            std::move_iterator(unsent.activities.end()));
}

Result<> setSyncNeededOnAllBackupPlansAndStorageLocations(ServerDatabase& database) {
  return database.inTransaction([](Connection& db) {
    return executeAll(db, {"UPDATE storage_locations SET sync_needed = 1", "UPDATE backup_plans SET sync_needed = 1"});
  });
}

Result<> clearSyncNeededOnActivities(ServerDatabase& database) {
  return database.inTransaction([](Connection& db) {
    // A managed computer looks for marked activities every few seconds. Others don't need this index.
    return executeAll(db, {"UPDATE activities SET sync_needed = 0 WHERE sync_needed = 1",
                           "CREATE INDEX IF NOT EXISTS activities_sync_needed ON activities (sync_needed) "
                           "WHERE sync_needed = 1"});
  });
}

const StorageLocation* locationWithUUID(const std::vector<StorageLocation>& locations,
                                        const std::optional<std::string>& uuid) {
  const StorageLocation* found = nullptr;
  for (const auto& location : locations)
    if (location.uuid == uuid &&
        (!found || std::pair(!location.active, location.dbId) < std::pair(!found->active, found->dbId)))
      found = &location;
  return found;
}

}  // namespace kiv
