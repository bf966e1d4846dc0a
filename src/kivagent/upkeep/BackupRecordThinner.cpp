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
  std::vector<RecordsToDelete> recordsToDelete;
  std::set<std::string> pathsToDelete;
  for (const std::string& uuid : folderUUIDs_) {
    const auto folder = plan_.backupFolderPlansByUUID.find(uuid);
    if (folder == plan_.backupFolderPlansByUUID.end()) continue;
    const std::string path = folder->second.localPath.value_or("");
    if (folder->second.skipDuringBackup) {
      LOG_INFO("not thinning backup records for 'archived' folder {} ({})", uuid, path);
      continue;
    }
    LOG_INFO("thinning backup records for folder {} ({})", uuid, path);
    const auto found = findRecordsToDelete(folder->second, date, opDelegate);
    if (!found) {
      TRY(shouldContinue(opDelegate));
      LOG_ERROR("error thinning backup records for folder {}: {}", uuid, found.error());
      if (!firstError) firstError = found.error();
    } else if (*found) {
      recordsToDelete.push_back(**found);
      for (const Record* record : (*found)->records) pathsToDelete.insert(record->relativePath);
    }
  }

  // As long as nobody knows what one of the other records needs, no data can be removed.
  if (!pathsToDelete.empty() && !TRY(environment_.cleaner.canRemoveData(pathsToDelete, opDelegate))) {
    environment_.writeLine("Retention: No backup records are deleted, since that would free nothing now");
    recordsToDelete.clear();
  }
  for (const RecordsToDelete& toDelete : recordsToDelete) {
    const auto deleted = deleteRecords(toDelete, opDelegate);
    if (deleted) continue;
    TRY(shouldContinue(opDelegate));
    LOG_ERROR("error deleting backup records of folder {}: {}", toDelete.folder.backupFolderUUID, deleted.error());
    if (!firstError) firstError = deleted.error();
  }

  if (hasDataToRemove_) {
    // Files that no record explained when the index was built stay, since their records may still come.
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
  const auto read = reader.backupRecordWithRelativePath(relativePath, opDelegate);
  if (!read && read.error().isNotFound()) {
    LOG_WARN("backup record {} is not at the storage location", relativePath);
    return std::nullopt;
  }
  const BackupRecord record = TRY(read);
  return Record{.relativePath = relativePath,
                .created = record.creationDate.value_or(Date()),
                // Test records are empty, and no real one may go because of them.
                .isComplete = record.isComplete && record.agentMark != BackupRecord::kTestMark,
                .hasErrors = record.errorCount() > 0,
                .archived = record.archived || !record.creationDate,  // no rule can judge it without a date
                .lockedUntil = record.objectLockRetainUntilDate()};
}

// All records of the folder that are there and can be read, newest first.
Result<std::vector<const BackupRecordThinner::Record*>> BackupRecordThinner::reverseChronoRecords(
    const std::string& backupFolderUUID, OpDelegate* opDelegate) {
  std::vector<const Record*> records;
  const auto paths = TRY(environment_.index.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      backupFolderUUID, WhichRecords::all));
  // A missing record could still be read from the copy on this computer, and be kept in place of others that are there.
  const auto missing = TRY(environment_.index.relativePathsOfMissingBackupRecords());
  const std::unordered_set<std::string> missingPaths(missing.begin(), missing.end());
  for (const std::string& path : paths) {
    if (missingPaths.contains(path)) continue;
    auto known = records_.find(path);
    if (known == records_.end()) {
      const auto read = readRecord(environment_.reader, path, opDelegate);
      if (!read && environment_.reader.locationAnswersFor(path, opDelegate)) {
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

Result<std::optional<BackupRecordThinner::RecordsToDelete>> BackupRecordThinner::findRecordsToDelete(
    const BackupFolderPlan& folder, Date asOf, OpDelegate* opDelegate) {
  const std::string& uuid = folder.backupFolderUUID;
  auto records = TRY(reverseChronoRecords(uuid, opDelegate));
  // Records with dates in the future wait for their time: the clock may be behind. If the plan keeps deleted files, and
  // the last backup could not take them all over, the records that have them wait for the next one.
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
  // A record is incomplete if its backup had not seen all files yet. It is not whole if some of its data are lost, or
  // if nobody knows what it needs. It has errors if some files could not be read.
  std::vector<Retention::Record> candidates;
  for (const Record* record : records)
    candidates.push_back({.created = floor<seconds>(record->created),
                          .isComplete = record->isComplete,
                          .isWhole = wholePaths.contains(record->relativePath),
                          .hasErrors = record->hasErrors});
  const auto date = floor<seconds>(asOf);
  const seconds utcOffset = Calendar::localTime(date).time_since_epoch() - date.time_since_epoch();
  const Retention retention{plan_.retainHours, plan_.retainDays, plan_.retainWeeks, plan_.retainMonths};
  const std::vector<bool> isKept = retention.keepRecords(candidates, date, utcOffset);

  RecordsToDelete toDelete{.folder = folder, .countBefore = records.size()};
  for (size_t i = 0; i < records.size(); ++i)
    if (!isKept[i]) toDelete.records.push_back(records[i]);
  return toDelete;
}

Result<> BackupRecordThinner::deleteRecords(const RecordsToDelete& toDelete, OpDelegate* opDelegate) {
  size_t deletedCount = 0;
  for (const Record* const each : toDelete.records) {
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
    if (environment_.recordWasDeleted) environment_.recordWasDeleted(toDelete.folder.backupFolderUUID, record.created);
  }
  writeLine(toDelete.folder, deletedCount == 0
                                 ? "Did not modify backup record list."
                                 : fmt::format("Condensed backup record list from {} to {} backup record(s)",
                                               toDelete.countBefore, toDelete.countBefore - deletedCount));
  return {};
}

}  // namespace kiv
