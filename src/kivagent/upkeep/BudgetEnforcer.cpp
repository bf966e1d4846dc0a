#include "kivagent/upkeep/BudgetEnforcer.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "backupset/index/NeededFiles.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/upkeep/LostFiles.h"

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
    // While data can't be removed, deleting records frees nothing: one after the other would go, down to the last.
    environment_.writeLine("Not enforcing the budget: deleting backup records would free nothing now");
    if (TRY(used(Files::all)) <= limit()) return {};
    return fail(errorDomain, -1,
                "The budget is exceeded, and can't be enforced while some backup records can't be read in full. " +
                    TRY(adviceOnLostFiles(environment_.index, plan_.planDbId.value_or(0))));
  }
  // Objects that no record needs go first, so that no record is deleted because of them.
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
  while (used > limit()) {
    // One pass is enough, unless records or objects could not be removed.
    const auto usedAfter = TRY(usedAfterDeleting(records, used, opDelegate));
    if (used <= limit()) break;
    const auto enough = std::ranges::find_if(usedAfter, [&](double amount) { return amount <= limit(); });
    if (enough == usedAfter.end()) {
      const double least = records.empty() ? used : usedAfter.back();
      const std::string outcome =
          records.empty() ? fmt::format("No {}backup records available to delete", hasDeletedRecord_ ? "more " : "")
                          : "Deleting no backup records, since that can't reach the budget";
      const std::string needed = region_ ? fmt::format("${:.2f}", std::ceil(least * 100) / 100)
                                         : descriptionForSize(static_cast<uint64_t>(least));
      environment_.writeLine(fmt::format("{}: the data that must stay take {}", outcome, needed));
      return {};
    }
    const auto end = records.begin() + (enough - usedAfter.begin()) + 1;
    for (auto record = records.begin(); record != end; ++record) TRY(deleteRecord(*record, opDelegate));
    records.erase(records.begin(), end);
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
    // Thinning also deletes records that the index could not load. Here they stay: nobody knows what that would free.
    const auto paths =
        TRY(environment_.index.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(uuid, WhichRecords::readable));
    for (const std::string& path : paths) {
      TRY(shouldContinue(opDelegate));
      if (auto record = TRY(BackupRecordThinner::readRecord(environment_.reader, path, opDelegate)))
        records.push_back(std::move(*record));
    }
    const auto newest = records.begin();
    const auto newestComplete = std::ranges::find_if(records, &BackupRecordThinner::Record::isComplete);
    const auto newestGood =
        std::ranges::find_if(records, [](const auto& record) { return record.isComplete && !record.hasErrors; });
    const Date needed = TRY(environment_.reader.beginOfNeededRecords(uuid, opDelegate));
    for (auto record = records.begin(); record != records.end(); ++record)
      if (record != newest && record != newestComplete && record != newestGood && record->created < needed &&
          !record->isArchivedOrLocked() && !isInUse(record->relativePath))
        deletable.push_back({uuid, record->relativePath, record->created});
  }
  std::ranges::sort(deletable, {}, &Record::created);
  return deletable;
}

Result<std::vector<double>> BudgetEnforcer::usedAfterDeleting(const std::vector<Record>& records, double& used,
                                                              OpDelegate* opDelegate) {
  NeededFiles neededFiles(environment_.index);
  const auto missing = TRY(environment_.index.relativePathsOfMissingBackupRecords());
  std::unordered_set<std::string> askedLater(missing.begin(), missing.end());
  for (const Record& record : records) askedLater.insert(record.relativePath);
  const auto paths = TRY(environment_.index.relativePathsOfBackupRecords());
  for (const std::string& path : paths)
    if (!askedLater.contains(path)) TRY(neededFiles.firstNeededBy(path, opDelegate));

  std::vector<double> usedAfter(records.size());
  for (size_t i = records.size(); i-- > 0;) {
    const auto files = TRY(neededFiles.firstNeededBy(records[i].relativePath, opDelegate));
    for (const auto& file : files) usedAfter[i] += use(file.storageClass, file.length);
  }
  // No record may be deleted because of data that only missing records need.
  for (const std::string& path : missing) {
    const auto files = TRY(neededFiles.firstNeededBy(path, opDelegate));
    for (const auto& file : files) used -= use(file.storageClass, file.length);
  }
  double left = used;
  for (double& amount : usedAfter) amount = left -= amount;
  return usedAfter;
}

bool BudgetEnforcer::isInUse(const std::string& relativePath) const {
  return environment_.recordsInUse.contains({environment_.storageLocationDbId, plan_.planUUID, relativePath});
}

Result<> BudgetEnforcer::deleteRecord(const Record& record, OpDelegate* opDelegate) {
  if (isInUse(record.relativePath)) return {};  // a restore has begun meanwhile
  TRY(shouldContinue(opDelegate));
  if (!TRY(environment_.cleaner.deleteBackupRecordWithRelativePath(record.relativePath, opDelegate))) return {};
  hasDeletedRecord_ = true;
  environment_.writeLine("Deleting backup record: " + localText(record.created));
  if (environment_.recordWasDeleted) environment_.recordWasDeleted(record.backupFolderUUID, record.created);
  return {};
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
