#include "kivagent/run/RunUpkeep.h"

#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/Compaction.h"
#include "kivagent/run/FreeSpace.h"
#include "kivagent/run/RunLasts.h"
#include "kivagent/run/RunStatistics.h"
#include "kivagent/upkeep/BudgetEnforcer.h"
#include "kivagent/upkeep/LostFiles.h"
#include "kivagent/upkeep/ObjectLockExtender.h"

namespace kiv {
namespace {

// What it takes to delete backup records.
BackupRecordThinner::Environment thinningEnvironment(Run& run, PreparedRun& prepared, BackupSetCleaner& cleaner) {
  const auto recordWasDeleted = [&](const std::string& folderUUID, Date created) {
    run.environment.delegate.kivServerBackupRecordWasDeleted(run.storageLocationDbId(), prepared.plan.planUUID,
                                                             folderUUID, created);
  };
  return {.reader = *prepared.backupRecordReader,
          .cleaner = cleaner,
          .index = *prepared.index,
          .recordsInUse = run.environment.recordsInUse,
          .storageLocationDbId = run.storageLocationDbId(),
          .writeLine = [&](const std::string& line) { run.log.writeLine(line); },
          .recordWasDeleted = recordWasDeleted};
}

Result<> thinBackupRecords(Run& run, PreparedRun& prepared, BackupSetCleaner& cleaner) {
  run.progress.phase = RunPhase::applyingRetention;
  run.log.writeLine("Retention: Thinning backup records according to backup plan settings.");
  auto folderUUIDs = TRY(prepared.backupRecordReader->backupFolderUUIDs(&run.control));
  return BackupRecordThinner(prepared.expandedPlan, std::move(folderUUIDs), thinningEnvironment(run, prepared, cleaner))
      .thinBackupRecords(&run.control);
}

// If the clock is ahead, all records are out of every range. So the first backup after a year thins nothing: until the
// next one, somebody may set the clock right.
bool clockMayBeAhead(Run& run) {
  if (run.isAfterAYear)
    run.log.writeLine(
        "Retention: Skipped this time, because the last run is more than a year old. Is the clock right?");
  return run.isAfterAYear;
}

void applyRetention(Run& run, PreparedRun& prepared, BackupSetCleaner& cleaner) {
  if (prepared.plan.retainAll) return saveRetentionOutcome(run, "keepAll");
  if (clockMayBeAhead(run)) return;
  if (run.errors.obstacle()) {
    run.log.writeLine("Errors occurred during backup; not applying retention rules");
    return saveRetentionOutcome(run, "skippedBackupErrors");
  }
  if (prepared.othersWrite) return;
  const auto thinned = thinBackupRecords(run, prepared, cleaner);
  if (thinned) return saveRetentionOutcome(run, "applied");
  LOG_ERROR("error occurred thinning backup records: {}", thinned.error());
  run.errors.errorOccurred(thinned.error());
  saveRetentionOutcome(run, "failed", &thinned.error());
}

void removeEmptyBackupFolders(Run& run, const PreparedRun& prepared, BackupSetCleaner& cleaner) {
  const BackupSetPaths paths(prepared.plan.planUUID);
  const auto folders = prepared.slfs->itemsByNameInDirectoryWithRelativePath(paths.backupFolders(), &run.control);
  if (!folders) return run.errors.errorOccurred(folders.error());
  for (const auto& [uuid, item] : *folders) {
    if (!item.isDirectory || uuid == "@eaDir") continue;  // left there by other programs
    const auto deleted = cleaner.deleteBackupFolderIfEmpty(uuid, &run.control);
    if (!deleted.has_value())
      run.errors.errorOccurred(deleted.error());
    else if (*deleted)
      run.environment.delegate.kivServerBackupFolderWasDeleted(run.storageLocationDbId(), prepared.plan.planUUID, uuid);
  }
}

Result<> enforceBudget(Run& run, PreparedRun& prepared, BackupSetCleaner& cleaner) {
  const BackupPlan& plan = prepared.plan;
  run.log.writeLine(plan.budgetGB ? fmt::format("Enforcing {} GB budget.", *plan.budgetGB)
                                  : fmt::format("Enforcing ${} budget.", *plan.budgetDollars));
  auto folderUUIDs = TRY(prepared.backupRecordReader->backupFolderUUIDs(&run.control));
  return BudgetEnforcer(prepared.expandedPlan, std::move(folderUUIDs), run.request.storageLocation,
                        thinningEnvironment(run, prepared, cleaner))
      .enforceBudget(&run.control);
}

// Whether objects go that no record explained when the index was built. Their records may still come, so they stay
// until somebody asks for a clean-up, the budget is exceeded, or space is short and lost files were given up.
using UnknownObjects = BackupSetCleaner::UnknownObjects;

void removeUnreferencedData(Run& run, const PreparedRun& prepared, BackupSetCleaner& cleaner,
                            UnknownObjects unknownObjects) {
  run.log.writeLine("Removing unreferenced data");
  const auto writeSize = [&](std::string_view text) {
    if (const auto size = prepared.index->totalStoredBytes())
      run.log.writeLine(fmt::format("{}{}", text, descriptionForSize(*size)));
    else
      run.errors.errorOccurred(size.error());
  };
  writeSize("Total stored size before cleanup: ");
  const auto removed = cleaner.deleteUnreferencedData(
      unknownObjects, [&](const std::string& line) { run.log.writeLine(line); }, &run.control,
      prepared.plan.iterationsBetweenSleeps());
  if (!removed.has_value()) return run.errors.errorOccurred(removed.error());
  writeSize("Total stored size after cleanup:  ");
}

// Says why nothing was removed: if nobody mends the error, the backup set grows until the storage location is full.
void explainGrowth(Run& run, const RunErrors::Obstacle& obstacle) {
  const auto lasts = run.environment.lasts.load(run.planDbId());
  const auto since = lasts ? lasts->lastRetentionAppliedDate : std::nullopt;
  std::string text =
      fmt::format("No old backups have been thinned{}, because of {}{}", since ? " since " + localText(*since) : "",
                  obstacle.localPath ? *obstacle.localPath + ": " : "", obstacle.description);
  if (obstacle.localPath) text += ". What can never be read can be excluded in the backup plan.";
  run.log.writeLine(text);
}

}  // namespace

// A run fails when there is no space, and failed runs remove nothing: the storage location would stay full. This run
// has stored nothing yet, so all that the plan doesn't keep can go now, even if the last runs had errors.
void makeRoom(Run& run, PreparedRun& prepared) {
  if (prepared.othersWriteNow) return;  // what they are storing has no record yet
  const BackupPlan& plan = prepared.plan;
  const auto free = [&] {
    return prepared.slfs->freeBytesAtRelativePath(BackupSetPaths(plan.planUUID).directory()).value_or(UINT64_MAX);
  };
  const uint64_t before = free();
  if (before >= FreeSpace::kLeast) return;
  run.log.writeLine(fmt::format("Making room: only {} are free at the storage location", descriptionForSize(before)));
  BackupSetCleaner cleaner = prepared.cleaner();
  const auto reportFailure = [&](const auto& done) {
    if (!done.has_value()) run.errors.errorOccurred(done.error());
  };
  if (!plan.retainAll && !clockMayBeAhead(run)) reportFailure(thinBackupRecords(run, prepared, cleaner));
  // Objects that no record explains may have belonged to what was given up.
  const auto hasGivenUp = prepared.index->hasGivenUpFiles();
  reportFailure(hasGivenUp);
  removeUnreferencedData(run, prepared, cleaner, hasGivenUp == true ? UnknownObjects::go : UnknownObjects::stay);
  if (plan.budgetGB || plan.budgetDollars) reportFailure(enforceBudget(run, prepared, cleaner));
  if (free() < FreeSpace::kLeast) {
    const auto advice = adviceOnLostFiles(*prepared.index, run.planDbId());
    reportFailure(advice);
    if (advice && !advice->empty()) run.errors.errorOccurred(Error(RunControl::errorDomain, -1, *advice));
  }
  run.progress.phase = RunPhase::backingUp;
}

void extendObjectLocks(Run& run, const PreparedRun& prepared) {
  run.progress.phase = RunPhase::extendingLocks;
  std::vector<ObjectLockExtender::Folder> folders;
  for (const auto& folder : prepared.folders) {
    folders.push_back({.uuid = folder->uuid()});
    if (const auto& record = folder->latestCompleteBackupRecord)
      folders.back().latestCompleteBackupRecord = record->relativePath();
  }
  std::atomic<uint64_t>& count = run.progress.locksExtended;
  ObjectLockExtender extender(*prepared.index, prepared.plan, *prepared.slfs, count, &run.control);
  const auto failures = extender.extendObjectLocks(folders);
  if (!failures) return run.errors.errorOccurred(failures.error());
  run.log.writeLine(fmt::format("Extended locks on {} object{}", count.load(), plural(count)));
  if (failures->anyIsMissing) run.errors.distrustIndex();
  if (failures->count > 0)
    run.errors.errorOccurred(failures->first->errorWithModifiedDescription(
        fmt::format("Unable to extend the locks on {} object{}. The first error: {}", failures->count,
                    plural(failures->count), failures->first->description())));
}

void thinAndCleanUp(Run& run, PreparedRun& prepared) {
  const bool onlyCleansUp = run.request.mode == RunRequest::kCleanupOnly;
  BackupSetCleaner cleaner = prepared.cleaner();
  if (!onlyCleansUp) applyRetention(run, prepared, cleaner);

  run.progress.phase = RunPhase::cleaningUp;
  if (!prepared.othersWrite) removeEmptyBackupFolders(run, prepared, cleaner);
  const bool hasBudget = prepared.plan.budgetGB || prepared.plan.budgetDollars;
  if (const auto obstacle = run.errors.obstacle()) {
    run.log.writeLine("Errors occurred; not enforcing budget or removing unreferenced data");
    if (!prepared.plan.retainAll || hasBudget) explainGrowth(run, *obstacle);
  } else if (prepared.othersWrite) {
    run.log.writeLine("Another computer has written to this backup set in the last week, so nothing is removed");
  } else if (hasBudget && !onlyCleansUp) {
    const auto enforced = enforceBudget(run, prepared, cleaner);  // removes unreferenced data, too
    if (!enforced) run.errors.errorOccurred(enforced.error());
  } else {
    removeUnreferencedData(run, prepared, cleaner, onlyCleansUp ? UnknownObjects::go : UnknownObjects::stay);
  }
  compactBackupSetDB(run, prepared);
  uploadStats(run, prepared);
}

}  // namespace kiv
