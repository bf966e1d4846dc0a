#pragma once

#include <functional>
#include <string>
#include <vector>

#include "kivagent/store/StorageLocationTable.h"
#include "model/BackupPlan.h"

namespace kiv {

// Hears of changed plans. Called on the thread of the change, with no lock held.
class BackupPlanListener {
 public:
  virtual ~BackupPlanListener() = default;
  virtual void backupPlanWasAdded(const BackupPlan& plan) = 0;
  virtual void backupPlanWasModified(const BackupPlan& plan) = 0;  // also when it was deleted: it is inactive then
};

// The backup plans. A deleted plan stays as an inactive row. Any thread.
class BackupPlanTable final : public PlanStore {
 public:
  BackupPlanTable(ServerDatabase& database, StorageLocationTable& locations, const SecretStore& secrets,
                  BackupPlanListener& listener)
      : database_(database), locations_(locations), secrets_(secrets), listener_(listener) {}

  Result<std::vector<BackupPlan>> activeBackupPlans();  // oldest first
  Result<std::vector<BackupPlan>> allBackupPlans();     // one for each backup set, oldest first
  Result<BackupPlan> backupPlanWithDbId(int64_t dbId);  // -2 "backup plan not found"

  // A plan without planDbId is a new one: beforeInsertEnds runs with its id before the plan counts as saved. Once the
  // row is written, the rest of a save is carried out whatever fails, and the first failure is returned. A save neither
  // changes isEncrypted nor takes backupSetIsInitialized back.
  Result<BackupPlan> saveBackupPlan(const BackupPlan& plan) override { return saveBackupPlan(plan, ChangedBy::user); }
  Result<BackupPlan> saveBackupPlan(const BackupPlan& plan, ChangedBy by);
  Result<BackupPlan> insertBackupPlan(const BackupPlan& plan,
                                      const std::function<Result<>(int64_t dbId)>& beforeInsertEnds,
                                      ChangedBy by = ChangedBy::user);

  // For runs: reads the plan, changes it and saves it in one transaction. Unlike a save, this doesn't restart the run.
  Result<BackupPlan> changeBackupPlan(int64_t dbId, const std::function<void(BackupPlan&)>& change);
  // Sets the date of the last complete backup, which has a column of its own and is not part of the plan's document.
  Result<> setLastBackedUp(int64_t dbId, Date date);
  // Sets dates in the future to now. They were written while the clock was wrong, and schedules and alarms count from
  // them.
  Result<> correctFutureDates();

  Result<> deactivateBackupPlansWithInactiveStorageLocations();
  Result<> validateNoActiveBackupPlan(const std::string& planUUID, int64_t storageLocationDbId);

  static Result<std::vector<BackupPlan>> lastChangedFirst(Connection& db);  // one for each backup set

 private:
  Result<> deleteKeys(int64_t dbId);

  ServerDatabase& database_;
  StorageLocationTable& locations_;
  const SecretStore& secrets_;
  BackupPlanListener& listener_;
};

}  // namespace kiv
