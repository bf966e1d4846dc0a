#include "kivagent/server/BackupSetJobs.h"

#include <fmt/format.h>
#include <unistd.h>

#include "backupset/earlier/SnapshotList.h"
#include "backupset/format/BackupConfig.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/archive/AWSArchiveRetriever.h"
#include "kivagent/restore/RestoreJob.h"
#include "kivagent/server/BackupSets.h"
#include "kivagent/server/OnlineService.h"
#include "kivagent/upkeep/BackupDeleter.h"
#include "kivagent/upkeep/BackupSetDownloader.h"
#include "kivagent/upkeep/BackupSetRecoverer.h"
#include "kivagent/upkeep/BackupSetUploader.h"
#include "kivagent/upkeep/ThinningJob.h"

namespace kiv {
namespace {

Result<Activity> insertActivity(KivServer& server, ActivityLogger::Job kind, Activity activity) {
  activity = newActivity(kind, std::move(activity));
  TRY(server.activities.insertActivity(activity));
  return activity;
}

// Lets the plan that has written a deleted set begin a new one. Otherwise it would wait for the old one to come back.
Result<> beginNewSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID) {
  const auto planDbId = TRY(activePlanDbId(server, storageLocationDbId, backupSetUUID));
  if (!planDbId) return {};
  const BackupPlan plan = TRY(
      server.plans.changeBackupPlan(*planDbId, [](BackupPlan& changed) { changed.backupSetIsInitialized = false; }));
  // A run that has waited for the end of the deletion knows only the plan as it was.
  server.queue.runAndWait([&] { server.agent.backupPlanWasModified(plan); });
  return {};
}

// The job's own arguments come last here, and first in its constructor.
template <class Job, class... Arguments>
Result<Activity> startJob(KivServer& server, ActivityLogger::Job kind, Activity activity, StorageLocation location,
                          Arguments... arguments) {
  activity.storageLocationDbId = location.dbId;
  activity = TRY(insertActivity(server, kind, std::move(activity)));
  auto job = std::make_unique<Job>(
      std::move(arguments)..., BackupSetJobRequest{activity, std::move(location), activity.backupSetUUID.value_or("")},
      BackupSetJobServices{server.storage, server.locks, server.recordsInUse, server.agent,
                           [&server](const StorageLocation& premium, const std::string& planUUID) {
                             return deleteKivPremiumBackupPlan(server, premium, planUUID);
                           },
                           [&server](int64_t locationDbId, const std::string& uuid) {
                             return beginNewSet(server, locationDbId, uuid);
                           }});
  TRY(server.agent.backupSetJobs.startJob(activity.uuid, std::move(job)));
  return activity;
}

}  // namespace

// --- Records ---

// Returns whether the record was the newest of its folder. It may be gone from the index already.
static Result<bool> deleteFromIndex(BackupSetDB& index, const std::string& backupFolderUUID, const std::string& path) {
  const auto latest =
      TRY(index.relativePathOfLatestBackupRecordForBackupFolderUUID(backupFolderUUID, WhichRecords::all));
  const auto deleted = index.deleteBackupRecordWithRelativePath(path);
  if (!deleted && !deleted.error().isNotFound()) return fail(deleted.error());
  return latest == path;
}

Result<> deleteBackupRecord(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                            const std::string& backupFolderUUID, Date creationDate) {
  const auto [location, slfs] = TRY(server.openLocation(storageLocationDbId));
  if (location.managed) return failure("This data belongs to a managed storage location and cannot be deleted here.");
  const std::string path = BackupSetPaths(backupSetUUID).backupRecord(backupFolderUUID, creationDate);
  if (server.recordsInUse.contains({storageLocationDbId, backupSetUUID, path}))
    return failure("The backup record is in use by a restore.");
  std::unique_ptr<BackupSetDB> index;
  if (TRY(activePlanDbId(server, storageLocationDbId, backupSetUUID))) {
    index = TRY(BackupSetDB::open(CachedFile::cacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID),
                                  location.providerType));
    TRY(index->markBackupRecordForDeletion(path));
  }

  TRY(slfs.removeFileAtRelativePath(path, {}, &server.opDelegate()));
  CachedFile(slfs, backupSetUUID, path).removeCachedFile();
  const bool wasLatest = index && TRY(deleteFromIndex(*index, backupFolderUUID, path));
  server.delegate.kivServerBackupRecordWasDeleted(storageLocationDbId, backupSetUUID, backupFolderUUID, creationDate);
  if (wasLatest) {
    LOG_DEBUG("user deleted latest backup record; rescan all files");
    server.fileChanges.addChangedDirWithRealPath("/");
  }
  return {};
}

// --- Whole sets ---

Result<Activity> deleteBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  if (location.managed) return failure("This data belongs to a managed storage location and cannot be deleted here.");
  // The job would refuse, too, but the backup would have been stopped in vain.
  if (server.recordsInUse.containsAnyOf(storageLocationDbId, backupSetUUID))
    return failure("The backup set is in use by a restore or a download.");
  // The job would wait until a running backup ends.
  const BackupPlan plan{.storageLocationDbId = storageLocationDbId, .planUUID = backupSetUUID};
  server.queue.runAndWait([&] { server.agent.stopBackup(plan, "Backup set was deleted"); });
  return startJob<BackupDeleter>(server, ActivityLogger::kDelete, {.type = "delete", .backupSetUUID = backupSetUUID},
                                 std::move(location));
}

Result<Activity> recoverDeletedBackupSet(KivServer& server, int64_t storageLocationDbId,
                                         const std::string& backupSetUUID) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  if (!location.provider().canRecover) {
    std::vector<std::string_view> names;
    for (const Provider& provider : Provider::all())
      if (provider.canRecover) names.push_back(provider.displayName);
    return failure(fmt::format("Recovery is only supported for {}.", fmt::join(names, " and ")));
  }
  return startJob<BackupSetRecoverer>(server, ActivityLogger::kDelete,
                                      {.type = "recover", .backupSetUUID = backupSetUUID}, std::move(location));
}

Result<Activity> uploadBackupSet(KivServer& server, const std::string& localBackupSetPath,
                                 int64_t storageLocationDbId) {
  const std::string backupSetUUID = lastPathComponent(localBackupSetPath);
  if (!BackupSetPaths::isBackupSetUUID(backupSetUUID))
    return failure("The folder of a backup set is named by its UUID: " + localBackupSetPath);
  auto [location, slfs] = TRY(server.openLocation(storageLocationDbId));
  // The configuration is uploaded last, so an upload that broke off can be repeated.
  if (TRY(slfs.itemExistsAtRelativePath(BackupSetPaths(backupSetUUID).backupConfig(), &server.opDelegate())))
    return failure(fmt::format("The storage location has a backup set {} already.", backupSetUUID));
  return startJob<BackupSetUploader>(server, ActivityLogger::kUpload,
                                     {.type = "upload", .backupSetUUID = backupSetUUID}, std::move(location),
                                     localBackupSetPath);
}

Result<Activity> downloadBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                   const std::string& destination) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  return startJob<BackupSetDownloader>(server, ActivityLogger::kDownload,
                                       {.type = "download", .backupSetUUID = backupSetUUID}, std::move(location),
                                       destination);
}

Result<> thinBackupRecords(KivServer& server, int64_t planDbId, int64_t days) {
  constexpr int64_t kMostDays = 3'660;
  if (days > kMostDays) return failure(fmt::format("Backup records can be thinned for at most {} days.", kMostDays));
  BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  if (!plan.active) return failure("The backup plan has been deleted.");  // another plan may have its set now
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0)));
  Activity activity{
      .type = "backup", .subType = "retention", .backupSetUUID = plan.planUUID, .backupPlanDbId = plan.planDbId};
  const auto recordWasDeleted = [&server, locationDbId = plan.storageLocationDbId.value_or(0), uuid = plan.planUUID](
                                    const std::string& backupFolderUUID, Date created) {
    server.delegate.kivServerBackupRecordWasDeleted(locationDbId, uuid, backupFolderUUID, created);
  };
  TRY(startJob<ThinningJob>(server, ActivityLogger::kBackup, std::move(activity), std::move(location), std::move(plan),
                            days, recordWasDeleted));
  return {};
}

// --- Restores ---

namespace {

struct RestoreParams {
  int64_t storageLocationDbId;
  std::string backupSetUUID;
  std::vector<std::string> selectedRelativePaths;
  bool namesWholePaths = false;  // the activity shows the selected paths below the folder's path
  std::optional<bool> isEncrypted;
};

// Clients have two names for the location's id.
std::optional<int64_t> storageLocationDbIdIn(const Json& document) {
  const auto dbId = json::integer(document, "storageLocationId");
  return dbId ? dbId : json::integer(document, "storageLocationDbId");
}

// The request already says which backup it is; the document has the rest.
Result<Activity> startRestore(KivServer& server, RestoreRequest request, RestoreParams params, const Json& document) {
  const BackupRecord& record = request.backupRecord;
  const Json* const given = json::object(document, "destinationParams");
  const Json destination = given ? *given : Json::object();
  const std::string mountPoint = json::text(destination, "mountPoint").value_or("");
  Activity activity{.type = "restore",
                    .subType = "restore",
                    .snapshotPath = json::text(document, "snapshotRelativePath"),
                    .backupSetUUID = params.backupSetUUID,
                    .storageLocationDbId = params.storageLocationDbId,
                    .restoreFromDate = record.creationDate,
                    .selectedKeys = params.selectedRelativePaths,
                    .restoreOption = json::text(destination, "restoreOption"),
                    .restoreDestination = json::text(destination, "path")};
  if (mountPoint.starts_with("//"))
    activity.restoreDestination =
        stringByAppendingPathComponent(mountPoint, json::text(destination, "relativePath").value_or(""));
  if (params.namesWholePaths)
    for (std::string& key : activity.selectedKeys)
      key = record.localPath ? stringByAppendingPathComponent(*record.localPath, key) : "(missing)";
  request.activity = TRY(insertActivity(server, ActivityLogger::kRestore, std::move(activity)));
  request.selectedRelativePaths = std::move(params.selectedRelativePaths);
  request.destinationParams = destination;
  request.overwriteExistingFiles = json::truth(document, "overwriteExistingFiles").value_or(false);
  request.requestor = {document::read<uint32_t>(document, "requestorUID").value_or(::geteuid()),
                       document::read<uint32_t>(document, "requestorGID").value_or(::getegid())};
  const RestoreServices services{
      .storage = server.storage,
      .recordsInUse = server.recordsInUse,
      .makeArchiveRetriever =
          [&server](const ArchivedBackupSet& archived) { return AWSArchiveRetriever::make(archived, server.cloud); },
      .kiv5Indexes = &server.kiv5Indexes};
  activity = request.activity;
  TRY(server.agent.restores.startJob(activity.uuid,
                                     std::make_unique<RestoreJob>(std::move(request), services, server.agent)));
  return activity;
}

// The record for one volume of a version-6.0 backup.
Result<BackupRecord> recordOfSnapshot(const OpenedBackupSet& set, const std::string& backupSetUUID,
                                      const std::string& relativePath, const Json& document, OpDelegate* opDelegate) {
  const auto disk = json::text(document, "selectedDiskIdentifier");
  if (!disk) return failure("no disk identifier specified");
  const Snapshot snapshot =
      TRY(SnapshotList::snapshotAtRelativePath(set.slfs, relativePath, set.decryptor.get(), opDelegate));
  const auto volume = snapshot.snapshotVolumesByDiskIdentifier.find(*disk);
  if (volume == snapshot.snapshotVolumesByDiskIdentifier.end())
    return failure("volume not found in snapshot: " + *disk);
  const auto data =
      set.slfs.contentsOfFileAtRelativePath(BackupSetPaths(backupSetUUID).backupConfig(), nullptr, opDelegate);
  if (!data && !data.error().isNotFound()) return fail(data.error());
  // Without a configuration, the restore goes on with defaults, and its log says so.
  const BackupConfig config = BackupConfig::fromData(data.value_or(Bytes())).value_or(BackupConfig());
  BackupRecord record = snapshot.backupRecord(volume->second, "", config.blobStorageClass);
  record.backupPlanUUID = backupSetUUID;  // whatever the file says
  return record;
}

Result<Activity> restore(KivServer& server, RestoreParams params, const Json& document) {
  const auto encryptionPassword = json::text(document, "encryptionPassword");
  const auto recordPath = json::text(document, "backupRecordRelativePath");
  const auto snapshotPath = json::text(document, "snapshotRelativePath");
  if (!recordPath && !snapshotPath) return failure("missing backupRecordRelativePath");
  const std::string& relativePath = recordPath ? *recordPath : *snapshotPath;
  const RecordsInUse::Use use(server.recordsInUse, {params.storageLocationDbId, params.backupSetUUID, relativePath});
  auto set = TRY(openBackupSet(server, params.storageLocationDbId, params.backupSetUUID, encryptionPassword));
  const bool planIsEncrypted = set.planDbId && TRY(server.plans.backupPlanWithDbId(*set.planDbId)).isEncrypted;
  if (!set.decryptor && (planIsEncrypted || params.isEncrypted.value_or(!encryptionPassword.value_or("").empty())))
    return fail(plainSetError());
  OpDelegate* const opDelegate = &server.opDelegate();
  BackupRecord record = recordPath
                            ? TRY(BackupRecordReader(set.slfs, params.backupSetUUID, set.decryptor.get())
                                      .backupRecordWithRelativePath(relativePath, opDelegate))
                            : TRY(recordOfSnapshot(set, params.backupSetUUID, relativePath, document, opDelegate));
  RestoreRequest request{.storageLocation = std::move(set.location),
                         .backupRecord = std::move(record),
                         .planDbId = set.planDbId,
                         .encryptionPassword = set.decryptor ? encryptionPassword : std::nullopt};
  return startRestore(server, std::move(request), std::move(params), document);
}

}  // namespace

Result<Activity> startRestoreJob(KivServer& server, const Json& params, std::optional<bool> isEncrypted) {
  std::vector<std::string> paths;
  ReadDocument{params}("selectedRelativePaths", paths);
  if (auto path = json::text(params, "selectedRelativePath"); path && paths.empty()) paths.push_back(*std::move(path));
  if (paths.empty()) return failure("no selectedRelativePath or selectedRelativePaths given for restore job");
  const auto storageLocationDbId = storageLocationDbIdIn(params);
  if (!storageLocationDbId) return failure("missing storage location id");
  return restore(
      server, {*storageLocationDbId, json::text(params, "planUUID").value_or(""), std::move(paths), false, isEncrypted},
      params);
}

Result<Activity> restoreFromSearchResult(KivServer& server, const Json& params) {
  const std::string planUUID = json::text(params, "planUUID").value_or("");
  const int64_t storageLocationDbId = storageLocationDbIdIn(params).value_or(0);
  if (!TRY(activePlanDbId(server, storageLocationDbId, planUUID))) return failure("backup plan not found: " + planUUID);
  const auto path = json::text(params, "selectedRelativePath");
  if (!path) return failure("missing selectedRelativePath");
  return restore(server, {storageLocationDbId, planUUID, {*path}, true}, params);
}

Result<Activity> startKiv5RestoreJob(KivServer& server, const Json& params) {
  const auto path = json::text(params, "selectedRelativePath");
  if (!path) return failure("missing selectedRelativePath");
  const auto storageLocationDbId = storageLocationDbIdIn(params);
  if (!storageLocationDbId) return failure("missing storage location id");
  const Json* const rootTree = json::object(params, "rootTreeBlobKey");
  if (!rootTree) return failure("missing rootTreeBlobKey");
  const Kiv5BucketRequest folder{.storageLocationDbId = *storageLocationDbId,
                                 .computerUUID = json::text(params, "planUUID").value_or(""),
                                 .bucketUUID = json::text(params, "bucketUUID").value_or(""),
                                 .encryptionPassword = json::text(params, "encryptionPassword")};
  Kiv5Bucket bucket = TRY(server.kiv5Backups.bucket(folder));  // opens the folder, so that no job starts in vain

  // Makes the record that the set would have if a plan had taken it over.
  RestoreRequest request;
  request.storageLocation = TRY(server.locations.storageLocationWithDbId(*storageLocationDbId));
  request.planDbId = TRY(activePlanDbId(server, *storageLocationDbId, folder.computerUUID));
  request.encryptionPassword = folder.encryptionPassword;
  BackupRecord& record = request.backupRecord;
  record.isComplete = true;  // assumed, since the request names only a tree
  record.copiedFromCommit = true;
  record.backupFolderUUID = folder.bucketUUID;
  record.backupPlanUUID = folder.computerUUID;
  record.creationDate = json::date(params, "restoreFromDate");
  record.localPath = std::move(bucket.localPath);
  record.kiv5TreeBlobKey = *rootTree;
  return startRestore(server, std::move(request), {*storageLocationDbId, folder.computerUUID, {*path}}, params);
}

}  // namespace kiv
