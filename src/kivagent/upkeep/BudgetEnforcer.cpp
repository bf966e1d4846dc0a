#include "kivagent/upkeep/BudgetEnforcer.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "backupset/index/NeededFiles.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

using UnknownObjects = BackupSetCleaner::UnknownObjects;

Result<> BudgetEnforcer::enforceBudget(OpDelegate* opDelegate) {
  if (!plan_.budgetGB && !plan_.budgetDollars) return fail(errorDomain, -1, "no budget configured");
  TRY(writeStoredSize("before"));
  const bool canRemove = TRY(deleteUnreferencedData(UnknownObjects::stay, opDelegate));
  if (!plan_.budgetGB) {
    if (storageLocation_.providerType != "s3")
      return fail(errorDomain, -1,
                  "invalid storage location type for dollar-based budget: " + storageLocation_.providerType);
    const std::string regionName = storageLocation_.regionName.value_or("");
    region_ = AWSRegion::regionWithName(regionName);
    if (!region_) return fail(errorDomain, -1, "unknown AWS region: " + regionName);
  }
  if (!canRemove) {
    // And so it would go on to the last record.
    environment_.writeLine("Not enforcing the budget: deleting backup records would free nothing now");
    if (TRY(used(Files::all)) <= limit()) return {};
    return fail(errorDomain, -1,
                "The budget is exceeded, and can't be enforced while some backup records can't be read in full");
  }
  // No record may go for what no record needs.
  if (TRY(used(Files::all)) > limit()) TRY(deleteUnreferencedData(UnknownObjects::ofThisVersionGo, opDelegate));
  const double used = TRY(this->used(Files::needed));
  if (used <= limit())
    writeWithinBudget(used, "is");
  else
    TRY(deleteRecords(used, opDelegate));
  return writeStoredSize("after");
}

Result<bool> BudgetEnforcer::deleteUnreferencedData(BackupSetCleaner::UnknownObjects unknownObjects,
                                                    OpDelegate* opDelegate) {
  return environment_.cleaner.deleteUnreferencedData(unknownObjects, environment_.writeLine, opDelegate,
                                                     plan_.iterationsBetweenSleeps());
}

// --- Backup records ---

Result<> BudgetEnforcer::deleteRecords(double used, OpDelegate* opDelegate) {
  auto records = TRY(deletableRecords(opDelegate));
  size_t deletedCount = 0;
  while (used > limit()) {
    // Once is enough, unless records or objects were refused.
    const size_t count = TRY(countToDelete(records, used, opDelegate));
    if (count == 0) {
      environment_.writeLine(deletedCount > 0 ? "No more backup records available to delete"
                                              : "No backup records available to delete");
      return {};
    }
    for (size_t i = 0; i < count; ++i)
      if (TRY(deleteRecord(records[i], opDelegate))) ++deletedCount;
    records.erase(records.begin(), records.begin() + static_cast<ptrdiff_t>(count));
    if (!TRY(deleteUnreferencedData(UnknownObjects::stay, opDelegate))) return {};
    used = TRY(this->used(Files::needed));
  }
  writeWithinBudget(used, "is now");
  return {};
}

Result<std::vector<BudgetEnforcer::Record>> BudgetEnforcer::deletableRecords(OpDelegate* opDelegate) {
  std::vector<Record> deletable;
  for (const std::string& uuid : folderUUIDs_) {
    const auto folder = plan_.backupFolderPlansByUUID.find(uuid);
    if (folder != plan_.backupFolderPlansByUUID.end() && folder->second.skipDuringBackup) {
      LOG_INFO("not including skip-during-backup folder in budget enforcement: {} ({})", uuid,
               folder->second.localPath.value_or(""));
      continue;
    }
    std::vector<BackupRecordThinner::Record> records;
    const auto paths = TRY(environment_.index.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(uuid, false));
    for (const std::string& path : paths) {
      TRY(shouldContinue(opDelegate));
      if (auto record = TRY(BackupRecordThinner::readRecord(environment_.reader, path, opDelegate)))
        records.push_back(std::move(*record));
    }
    const auto newest = records.begin();
    const auto newestComplete = std::ranges::find_if(records, &BackupRecordThinner::Record::isComplete);
    for (auto record = records.begin(); record != records.end(); ++record)
      if (record != newest && record != newestComplete && !record->mustStay())
        deletable.push_back({uuid, record->relativePath, record->created});
  }
  std::ranges::sort(deletable, {}, &Record::created);
  return deletable;
}

// How many of these it takes to come within the budget, or as near to it as they can.
Result<size_t> BudgetEnforcer::countToDelete(const std::vector<Record>& records, double used, OpDelegate* opDelegate) {
  NeededFiles neededFiles(environment_.index);
  std::unordered_set<std::string> deletable;
  for (const Record& record : records) deletable.insert(record.relativePath);
  const auto paths = TRY(environment_.index.relativePathsOfBackupRecords());
  for (const std::string& path : paths)
    if (!deletable.contains(path)) TRY(neededFiles.firstNeededBy(path, opDelegate));

  std::vector<double> freed(records.size());
  for (size_t i = records.size(); i-- > 0;) {
    const auto files = TRY(neededFiles.firstNeededBy(records[i].relativePath, opDelegate));
    for (const auto& file : files) freed[i] += use(file.storageClass, file.length);
  }
  std::vector<double> left{used};
  for (const double amount : freed) left.push_back(left.back() - amount);
  const double reachable = std::max(limit(), left.back());
  return std::ranges::find_if(left, [&](double amount) { return amount <= reachable; }) - left.begin();
}

// False for one that must stay after all.
Result<bool> BudgetEnforcer::deleteRecord(const Record& record, OpDelegate* opDelegate) {
  if (environment_.recordsInUse.contains({environment_.storageLocationDbId, plan_.planUUID, record.relativePath})) {
    LOG_INFO("not deleting backup record {}: a restore needs it", record.relativePath);
    return false;
  }
  TRY(shouldContinue(opDelegate));
  if (!TRY(environment_.cleaner.deleteBackupRecordWithRelativePath(record.relativePath, opDelegate))) return false;
  environment_.writeLine("Deleting backup record: " + localText(record.created));
  if (environment_.recordWasDeleted) environment_.recordWasDeleted(record.backupFolderUUID, record.created);
  return true;
}

// --- Sizes ---

double BudgetEnforcer::use(const std::string& storageClass, uint64_t bytes) const {
  const auto amount = static_cast<double>(bytes);
  return region_ ? amount / 1e9 * region_->dollarsPerGBForStorageClass(storageClass) : amount;
}

Result<double> BudgetEnforcer::used(Files files) const {
  BackupSetDB& index = environment_.index;
  const bool all = files == Files::all;
  if (!region_) return static_cast<double>(TRY(all ? index.totalStoredBytes() : index.neededBytes()));
  double dollars = 0;
  for (const std::string storageClass :
       {"STANDARD", "STANDARD_IA", "ONEZONE_IA", "GLACIER", "GLACIER_IR", "DEEP_ARCHIVE", "GLACIER_VAULT"}) {
    const uint64_t bytes =
        TRY(all ? index.totalStoredBytesForStorageClass(storageClass) : index.neededBytes(storageClass));
    const double cost = use(storageClass, bytes);
    LOG_DEBUG("{}: {} bytes, ${:.8f}", storageClass, bytes, cost);
    dollars += cost;
  }
  return dollars;
}

void BudgetEnforcer::writeWithinBudget(double used, std::string_view is) const {
  environment_.writeLine(
      region_
          ? fmt::format("Storage cost ${:.2f} {} less than or equal to the budget maximum ${:.2f}", used, is, limit())
          : fmt::format("Total stored bytes {} {} less than or equal to the budget maximum {:.0f} GB", localText(used),
                        is, std::trunc(*plan_.budgetGB)));
}

Result<> BudgetEnforcer::writeStoredSize(std::string_view when) const {
  environment_.writeLine(fmt::format("Total stored size {} budget enforcement: {}", when,
                                     descriptionForSize(TRY(environment_.index.totalStoredBytes()))));
  return {};
}

}  // namespace kiv
