#include "kivagent/run/FolderRecords.h"

#include <algorithm>

#include "core/base/LocalFormats.h"
#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/BackupItemWorker.h"
#include "kivagent/run/OtherAgents.h"
#include "kivagent/run/RunTransfer.h"

namespace kiv {
namespace {

BackupRecord newRecord(const PreparedRun& prepared, const BackupRunnerFolder& folder, std::shared_ptr<const Node> node,
                       bool isComplete) {
  return {.isComplete = isComplete,
          .version = BackupRecord::kCurrentVersion,
          .computerOSType = Node::kMacOS,
          .kivVersion = std::string(settings::kVersion),
          .agentMark = ownAgentMark(),
          .backupFolderUUID = folder.uuid(),
          .backupPlanUUID = prepared.plan.planUUID,
          .creationDate = now(),
          .backupPlanJSON = prepared.plan.toJSON(),
          .backupRecordErrors = folder.backupRecordErrors(),
          .localPath = folder.realLocalPath(),
          .localMountPoint = folder.realMountPoint(),
          .diskIdentifier = folder.plan().diskIdentifier,
          .volumeName = isComplete ? std::optional(folder.volumeName()) : std::nullopt,
          .storageClass = folder.storageClass(),
          .node = std::move(node)};
}

Result<std::shared_ptr<const BackupRecord>> store(Run& run, PreparedRun& prepared, BackupRecord record) {
  // Retention keeps the newest record of each hour, and that has to be the new one, also after the clock was set back.
  const auto path = TRY(
      prepared.index->relativePathOfLatestBackupRecordForBackupFolderUUID(record.backupFolderUUID, WhichRecords::all));
  const Date latest = path ? BackupRecordReader::creationDate(*path).value_or(Date()) : Date();
  if (latest < BackupRecord::beginOfFuture())
    record.creationDate = std::max<Date>(*record.creationDate, latest + std::chrono::seconds(1));
  // Records of the same second would have the same path, and the new one must not overwrite another. The storage
  // location is asked, too, because the index may lack a record that can't be read now.
  while (true) {
    const auto other = prepared.index->dbIdForBackupRecordWithRelativePath(record.relativePath());
    if (!other && !other.error().isNotFound()) return fail(other.error());
    if (!other && !TRY(prepared.slfs->itemExistsAtRelativePath(record.relativePath(), &run.control))) break;
    *record.creationDate += std::chrono::seconds(1);
  }
  RunTransfer transfer(run);
  TRY(prepared.writer->putBackupRecord(record, prepared.uploadOptions(&transfer, &run.control)));
  run.environment.delegate.kivServerBackupRecordWasCreated(run.storageLocationDbId(), record);
  return std::make_shared<const BackupRecord>(std::move(record));
}

bool isLocked(const BackupRecord& record) {
  const auto until = record.objectLockRetainUntilDate();
  return until && *until > now();
}

// Records from an earlier version stay, complete or not: what they hold may be nowhere else.
bool isOfEarlierVersion(const BackupRecord& record) {
  return record.copiedFromCommit || record.copiedFromSnapshot;
}

Result<> remove(Run& run, PreparedRun& prepared, const BackupRunnerFolder& folder, const std::string& path) {
  if (prepared.othersWrite) return {};
  const std::string& planUUID = prepared.plan.planUUID;
  if (run.environment.recordsInUse.contains({run.storageLocationDbId(), planUUID, path})) {
    LOG_INFO("not deleting in-progress backup record {}: a restore needs it", path);
    return {};
  }
  if (TRY(prepared.cleaner().deleteBackupRecordWithRelativePath(path, &run.control)))
    run.environment.delegate.kivServerBackupRecordWasDeleted(run.storageLocationDbId(), planUUID, folder.uuid(),
                                                             BackupRecordReader::creationDate(path).value_or(Date()));
  return {};
}

Result<> deleteInProgressBackupRecords(Run& run, PreparedRun& prepared, const BackupRunnerFolder& folder) {
  const auto paths =
      TRY(prepared.index->relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(folder.uuid(), WhichRecords::all));
  const BackupRecordReader& reader = *prepared.backupRecordReader;
  for (const std::string& path : paths) {
    auto record = reader.backupRecordWithRelativePath(path, &run.control);
    // A record that can't be read now may be of an earlier version, so it stays until a run can read it. A damaged one
    // is deleted, or it would be in the way of every run.
    if (!record && !reader.locationAnswersFor(path, &run.control)) continue;
    if (!record) record = reader.backupRecordWithRelativePath(path, &run.control);  // the error may have passed
    if (record && isOfEarlierVersion(*record)) continue;
    if (record && isLocked(*record))
      LOG_INFO("not deleting in-progress backup record {}: it is locked", path);
    else
      TRY(remove(run, prepared, folder, path));
  }
  return {};
}

bool needsNewRecord(const PreparedRun& prepared, const BackupRunnerFolder& folder, const Node& node) {
  const auto& latest = folder.latestCompleteBackupRecord;
  return !latest || !latest->node || !latest->node->describesSameItemAs(node) || latest->errorCount() > 0 ||
         latest->backupPlanJSON.is_null() ||
         !BackupPlan::fromJSON(latest->backupPlanJSON).isEqualToBackupPlan(prepared.plan) ||
         !folder.backupRecordErrors().empty() ||
         !prepared.index->dbIdForBackupRecordWithRelativePath(latest->relativePath());  // a client has deleted it
}

}  // namespace

void finishFolder(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder, std::shared_ptr<const Node> node) {
  const std::string& path = folder.realLocalPath();
  if (needsNewRecord(prepared, folder, *node)) {
    if (node->containedFilesCount == 0) run.log.writeLine(path + ": 0 files found.");
    auto record = store(run, prepared, newRecord(prepared, folder, node, true));
    if (!record) {
      // The incomplete records stay: they are all that there is of this run.
      LOG_ERROR("error writing backup record: {}", record.error());
      return run.errors.errorOccurred(record.error(), folder);
    }
    run.log.writeLine(path + ": Created a new backup record.");
    folder.latestBackupRecord = folder.latestCompleteBackupRecord = *std::move(record);
  } else {
    run.log.writeLine(path +
                      ": No changes to plan or files since last complete backup record. Not creating a new backup "
                      "record.");
    folder.noChangesSinceLastCompleteBackupRecord = true;
    folder.latestBackupRecord = folder.latestCompleteBackupRecord;
  }

  if (const auto deleted = deleteInProgressBackupRecords(run, prepared, folder); !deleted) {
    LOG_ERROR("failed to delete in-progress backup record(s): {}", deleted.error());
    run.errors.errorOccurred(deleted.error(), folder);
  }

  const uint64_t exclusions = folder.exclusionCount(), files = node->containedFilesCount;
  run.log.writeLine(fmt::format("{}{}: {}, {} file{} backed up", path,
                                exclusions ? fmt::format(" ({} exclusion{})", exclusions, plural(exclusions)) : "",
                                descriptionForSize(node->itemSize), localText(static_cast<double>(files)),
                                plural(files)));
}

Result<> saveInProgressBackupRecord(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder,
                                    std::shared_ptr<const Node> node) {
  const auto previous = folder.latestBackupRecord;
  if (previous && previous->node && previous->node->describesSameItemAs(*node)) return {};
  folder.latestBackupRecord = TRY(store(run, prepared, newRecord(prepared, folder, std::move(node), false)));
  if (!previous || previous->isComplete || isOfEarlierVersion(*previous) || isLocked(*previous)) return {};
  if (const auto removed = remove(run, prepared, folder, previous->relativePath()); !removed)
    run.errors.errorOccurred(removed.error(), folder);
  return {};
}

bool saveInProgressBackupRecords(BackupPass& pass) {
  Run& run = pass.run;
  BackupItemWorker worker(pass, 0);
  for (const auto& [folder, root] : pass.unfinishedRoots()) {
    if (run.control.stopRequested()) return false;
    if (!root) continue;
    const auto save = [&, folder = folder, root = root.get()]() -> Result<> {
      auto node = TRY(root->makeInProgressNode(worker));
      if (!node) return {};
      return saveInProgressBackupRecord(run, pass.prepared, *folder, std::move(node));
    };
    if (const auto saved = save(); !saved) {
      LOG_ERROR("error writing in-progress backup record: {}", saved.error());
      run.errors.errorOccurred(saved.error(), *folder);
      return false;
    }
  }
  return true;
}

}  // namespace kiv
