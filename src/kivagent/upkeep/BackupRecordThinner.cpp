#include "kivagent/upkeep/BackupRecordThinner.h"

#include <algorithm>
#include <unordered_set>

#include "core/base/LocalFormats.h"
#include "core/base/ZoLog.h"
#include "kivagent/upkeep/Retention.h"
#include "model/Calendar.h"

namespace kiv {

using std::chrono::seconds;

Result<> BackupRecordThinner::thinBackupRecordsAsOf(Date date, OpDelegate* opDelegate) {
  std::optional<Error> firstError;
  std::vector<Excess> excesses;
  std::set<std::string> recordsToDelete;
  for (const std::string& uuid : folderUUIDs_) {
    const auto folder = plan_.backupFolderPlansByUUID.find(uuid);
    if (folder == plan_.backupFolderPlansByUUID.end()) continue;
    const std::string path = folder->second.localPath.value_or("");
    if (folder->second.skipDuringBackup) {
      LOG_INFO("not thinning backup records for 'archived' folder {} ({})", uuid, path);
      continue;
    }
    LOG_INFO("thinning backup records for folder {} ({})", uuid, path);
    const auto excess = findExcess(folder->second, date, opDelegate);
    if (excess.has_value()) {
      if (!*excess) continue;
      excesses.push_back(**excess);
      for (const Record* record : (*excess)->records) recordsToDelete.insert(record->relativePath);
      continue;
    }
    TRY(shouldContinue(opDelegate));
    LOG_ERROR("error thinning backup records for folder {}: {}", uuid, excess.error());
    if (!firstError) firstError = excess.error();
  }

  if (!recordsToDelete.empty() && !TRY(environment_.cleaner.canRemoveData(recordsToDelete, opDelegate))) {
    environment_.writeLine("Retention: No backup records are deleted, since that would free nothing now");
    excesses.clear();
  }
  for (const Excess& excess : excesses) {
    const auto deleted = deleteRecords(excess, opDelegate);
    if (deleted) continue;
    TRY(shouldContinue(opDelegate));
    LOG_ERROR("error deleting backup records of folder {}: {}", excess.folder.backupFolderUUID, deleted.error());
    if (!firstError) firstError = deleted.error();
  }

  if (hasDataToRemove_) {
    const auto removed = environment_.cleaner.deleteUnreferencedData(
        BackupSetCleaner::UnknownObjects::stay, environment_.writeLine, opDelegate, plan_.iterationsBetweenSleeps());
    if (removed.has_value())
      hasDataToRemove_ = false;
    else if (!firstError)
      firstError = removed.error();
  }
  if (firstError) return fail(*firstError);
  return {};
}

Result<std::optional<BackupRecordThinner::Record>> BackupRecordThinner::readRecord(const BackupRecordReader& reader,
                                                                                   const std::string& relativePath,
                                                                                   OpDelegate* opDelegate) {
  const auto read = reader.backupRecordWithRelativePath(relativePath, false, opDelegate);
  if (!read && read.error().isNotFound()) {
    LOG_WARN("backup record {} is not at the storage location", relativePath);
    return std::nullopt;
  }
  const BackupRecord record = TRY(read);
  return Record{.relativePath = relativePath,
                .created = record.creationDate.value_or(Date()),
                .isComplete = record.isComplete,
                .hasErrors = record.errorCount() > 0,
                .archived = record.archived || !record.creationDate,
                .lockedUntil = record.objectLockRetainUntilDate()};
}

// All records of the folder that are there and can be read, newest first.
Result<std::vector<const BackupRecordThinner::Record*>> BackupRecordThinner::reverseChronoRecords(
    const std::string& backupFolderUUID, OpDelegate* opDelegate) {
  std::vector<const Record*> records;
  const auto paths =
      TRY(environment_.index.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(backupFolderUUID, true));
  // A missing record could still be read from the copy on this computer, and be kept in place of others that are there.
  const auto missing = TRY(environment_.index.relativePathsOfMissingBackupRecords());
  const std::unordered_set<std::string> missingPaths(missing.begin(), missing.end());
  for (const std::string& path : paths) {
    if (missingPaths.contains(path)) continue;
    auto known = records_.find(path);
    if (known == records_.end()) {
      const auto read = readRecord(environment_.reader, path, opDelegate);
      if (!read && environment_.reader.isDamaged(path, opDelegate)) {
        // The damaged record stays, in case that it can be mended, and the others are thinned without it.
        environment_.writeLine(
            fmt::format("Retention: Unable to read backup record {}: {}", path, read.error().description()));
        continue;
      }
      const auto record = TRY(read);
      if (!record) continue;
      known = records_.emplace(path, *record).first;
    }
    records.push_back(&known->second);
  }
  return records;
}

void BackupRecordThinner::writeLine(const BackupFolderPlan& folder, const std::string& text) const {
  const auto& name = folder.name.value_or("").empty() ? folder.localPath : folder.name;
  environment_.writeLine(fmt::format("Retention: {}: {}", name.value_or(folder.backupFolderUUID), text));
}

Result<std::optional<BackupRecordThinner::Excess>> BackupRecordThinner::findExcess(const BackupFolderPlan& folder,
                                                                                   Date asOf, OpDelegate* opDelegate) {
  const std::string& uuid = folder.backupFolderUUID;
  auto records = TRY(reverseChronoRecords(uuid, opDelegate));
  // Records with dates in the future wait for their time: the clock may be behind.
  const Date end =
      std::min<Date>(BackupRecord::beginOfFuture(), TRY(environment_.reader.beginOfNeededRecords(uuid, opDelegate)));
  std::erase_if(records, [&](const Record* record) { return record->isArchivedOrLocked() || record->created >= end; });
  if (records.empty()) return std::nullopt;
  // More than a year without a backup may also mean that the clock is ahead. All older records would be out of every
  // range then, so this waits a day, in which the clock may be set right.
  const auto isAfterYears = [](const Record* record, const Record* before) {
    return record->created > now() - std::chrono::days(1) && record->created - before->created > std::chrono::days(400);
  };
  if (std::ranges::adjacent_find(records, isAfterYears) != records.end()) {
    writeLine(folder, "Skipped for a day, because the backup before is more than a year old. Is the clock right?");
    return std::nullopt;
  }
  const auto whole = TRY(environment_.index.relativePathsOfWholeBackupRecordsForBackupFolderUUID(uuid));
  const std::unordered_set<std::string> wholePaths(whole.begin(), whole.end());

  const auto date = floor<seconds>(asOf);
  const seconds utcOffset = Calendar::localTime(date).time_since_epoch() - date.time_since_epoch();
  const Retention retention{plan_.retainHours, plan_.retainDays, plan_.retainWeeks, plan_.retainMonths};
  std::unordered_set<const Record*> kept;
  const auto keepSomeOf = [&](auto isCandidate) {
    std::vector<const Record*> candidates;
    std::ranges::copy_if(records, std::back_inserter(candidates), isCandidate);
    if (candidates.size() == records.size() && !kept.empty()) return;
    std::vector<std::chrono::sys_seconds> dates;
    for (const Record* record : candidates) dates.push_back(floor<seconds>(record->created));
    const std::vector<bool> isKept = retention.keep(dates, date, utcOffset);
    for (size_t i = 0; i < candidates.size(); ++i)
      if (isKept[i]) kept.insert(candidates[i]);
  };
  // An incomplete record, or one that has lost data, is thinned like others, but no better record goes because of it.
  const auto isWhole = [&](const Record* record) { return wholePaths.contains(record->relativePath); };
  keepSomeOf([](const Record*) { return true; });
  keepSomeOf(isWhole);
  keepSomeOf([](const Record* record) { return record->isComplete; });
  keepSomeOf([&](const Record* record) { return record->isComplete && isWhole(record); });
  // The newest record without errors may have the last good copy of a file that could not be read since.
  const auto newestGood = std::ranges::find_if(
      records, [&](const Record* record) { return record->isComplete && !record->hasErrors && isWhole(record); });
  if (newestGood != records.end()) kept.insert(*newestGood);

  const size_t count = records.size();
  std::erase_if(records, [&](const Record* record) { return kept.contains(record); });
  return Excess{folder, count, std::move(records)};
}

Result<> BackupRecordThinner::deleteRecords(const Excess& excess, OpDelegate* opDelegate) {
  size_t deletedCount = 0;
  for (const Record* const each : excess.records) {
    const Record& record = *each;
    if (environment_.recordsInUse.contains({environment_.storageLocationDbId, plan_.planUUID, record.relativePath})) {
      LOG_INFO("not deleting backup record {}: a restore needs it", record.relativePath);
      continue;
    }
    TRY(shouldContinue(opDelegate));
    LOG_INFO("deleting backup record {}", localText(record.created));
    if (!TRY(environment_.cleaner.deleteBackupRecordWithRelativePath(record.relativePath, opDelegate))) continue;
    ++deletedCount;
    hasDataToRemove_ = true;
    if (environment_.recordWasDeleted) environment_.recordWasDeleted(excess.folder.backupFolderUUID, record.created);
  }
  writeLine(excess.folder, deletedCount == 0
                               ? "Did not modify backup record list."
                               : fmt::format("Condensed backup record list from {} to {} backup record(s)",
                                             excess.countOfRecords, excess.countOfRecords - deletedCount));
  return {};
}

}  // namespace kiv
