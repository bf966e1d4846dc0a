#pragma once

#include <string>
#include <vector>

#include "kivagent/upkeep/BackupRecordThinner.h"
#include "model/S3Regions.h"
#include "model/StorageLocation.h"

namespace kiv {

// Holds a backup set below the size or the monthly price that its plan allows: removes what nobody needs, and then
// deletes backup records, the oldest first, until what the others need is small enough. Of each folder the newest
// record stays, the newest complete one, and the newest without errors; so do archived and locked records, and those
// that a restore reads. When these alone exceed the budget, no record is deleted, as that would be in vain.
//
// Belongs to a job that has the backup set for itself, and works on its thread, once.
class BudgetEnforcer final {
 public:
  static constexpr std::string_view errorDomain = "BudgetEnforcerErrorDomain";

  // Folders that are in the plan, but are no longer backed up, are left alone. Folders that were removed from the plan
  // are not.
  BudgetEnforcer(BackupPlan plan, std::vector<std::string> storedBackupFolderUUIDs, StorageLocation storageLocation,
                 BackupRecordThinner::Environment environment)
      : plan_(std::move(plan)),
        folderUUIDs_(std::move(storedBackupFolderUUIDs)),
        storageLocation_(std::move(storageLocation)),
        environment_(std::move(environment)) {}

  // Succeeds also when nothing more may be deleted. Fails when a backup record can't be read, and then deletes none, or
  // when the budget is exceeded while clean-up has to wait.
  Result<> enforceBudget(OpDelegate* opDelegate);

 private:
  struct Record {
    std::string backupFolderUUID;
    std::string relativePath;
    Date created;
  };
  Result<bool> deleteUnreferencedData(BackupSetCleaner::UnknownObjects unknownObjects, OpDelegate* opDelegate);
  Result<> deleteRecords(double used, OpDelegate* opDelegate);
  Result<std::vector<Record>> deletableRecords(OpDelegate* opDelegate);  // oldest first
  // Returns how much would still be used without the first of the records, without the first two, and so on. First
  // subtracts from `used` what only missing records need.
  Result<std::vector<double>> usedAfterDeleting(const std::vector<Record>& records, double& used,
                                                OpDelegate* opDelegate);
  bool isInUse(const std::string& relativePath) const;  // by a restore
  Result<> deleteRecord(const Record& record, OpDelegate* opDelegate);

  // The amounts below are bytes, or dollars a month when there is a region.
  double limit() const { return region_ ? *plan_.budgetDollars : *plan_.budgetGB * 1e9; }
  double use(const std::string& storageClass, uint64_t bytes) const;
  enum class Files { all, needed };
  Result<double> used(Files files) const;
  void writeWithinBudget(double used, std::string_view is) const;
  Result<> writeStoredSize(std::string_view when) const;

  const BackupPlan plan_;
  const std::vector<std::string> folderUUIDs_;
  const StorageLocation storageLocation_;
  const BackupRecordThinner::Environment environment_;
  const AWSRegion* region_ = nullptr;
  bool hasDeletedRecord_ = false;
};

}  // namespace kiv
