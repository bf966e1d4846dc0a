#include "kivagent/server/BackupSets.h"

#include <fmt/format.h>

#include <algorithm>

#include "backupset/earlier/SnapshotList.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/BlobLocReader.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/InParallel.h"
#include "core/base/ZoLog.h"

namespace kiv {

using Clock = std::chrono::steady_clock;

Result<std::optional<int64_t>> activePlanDbId(KivServer& server, int64_t storageLocationDbId,
                                              const std::string& backupSetUUID) {
  const auto plans = TRY(server.plans.activeBackupPlans());
  for (const BackupPlan& plan : plans)
    if (plan.planUUID == backupSetUUID && plan.storageLocationDbId == storageLocationDbId) return plan.planDbId;
  return std::nullopt;
}

Result<OpenedBackupSet> openBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                      const std::optional<std::string>& encryptionPassword, OpeningTime openingTime) {
  OpenedBackupSet set{TRY(server.openLocation(storageLocationDbId, {.openingTime = openingTime}))};
  set.planDbId = TRY(activePlanDbId(server, storageLocationDbId, backupSetUUID));
  auto opened =
      openPlanKeySet(set.slfs, backupSetUUID, set.planDbId, server.secrets, &server.opDelegate(), encryptionPassword);
  if (!opened && opened.error().isNotFound()) return set;
  std::tie(std::ignore, set.decryptor) = TRY(cryptorsFor(std::move(opened)));
  return set;
}

Error plainSetError() {
  return {KivServer::errorDomain, -1,
          "The backup set should be encrypted, but its encryptedkeyset.dat file is missing: somebody may have replaced "
          "it. If it really is not encrypted, give no password, and first delete an encrypted plan that uses it."};
}

// --- Browsing ---

// The folder's description, as it is stored for those who have nothing but the storage location.
static Result<Json> backupFolderJSON(const OpenedBackupSet& set, const std::string& backupSetUUID,
                                     const std::string& backupFolderUUID, OpDelegate* opDelegate) {
  const std::string path = BackupSetPaths(backupSetUUID).backupFolderInfo(backupFolderUUID);
  auto content = set.slfs.contentsOfFileAtRelativePath(path, nullptr, opDelegate);
  if (!content && content.error().isNotFound()) {
    LOG_WARN("backup folder json file missing: {}", path);
    return Json{{"uuid", backupFolderUUID}};
  }
  if (!content) return fail(content.error());
  if (set.decryptor)
    content = set.decryptor->decrypt(*content, true);
  else if (textOf(*content).starts_with(envelope::kMagic))
    return failure("backupfolder.json is encrypted but encryptedkeyset.dat file is missing");
  auto json = content ? json::parse(*content) : fail(content.error());
  if (json && json->is_object()) return json;
  LOG_ERROR("{} is damaged: {}", path, json ? "not an object" : json.error().description());
  return Json{{"uuid", backupFolderUUID}};
}

// Snapshots that came from a folder of version 5 are listed under that folder's UUID.
static Json snapshotsJSON(const SnapshotList& snapshots) {
  Json groups = Json::object();
  for (const Snapshot& snapshot : snapshots.reverseChronoSnapshots())
    groups[snapshot.kiv5BucketUUID.value_or("latestSnapshots")].push_back(snapshot.toJSON());
  return groups;
}

Result<Json> snapshotJSON(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                          const std::optional<std::string>& encryptionPassword, std::optional<int64_t> limit) {
  const auto set = TRY(openBackupSet(server, storageLocationDbId, backupSetUUID, encryptionPassword, Clock::now()));
  OpDelegate* const opDelegate = &server.opDelegate();
  const BackupSetPaths paths(backupSetUUID);
  const auto items = TRY(set.slfs.itemsByNameInDirectoryWithRelativePath(paths.directory(), opDelegate));
  const BackupSetVersion version = versionOfBackupSet(items);
  if (version == BackupSetVersion::none) return Json::object();
  if (version == BackupSetVersion::version60) {
    const auto snapshots =
        TRY(SnapshotList::read(set.slfs, backupSetUUID, set.decryptor.get(),
                               static_cast<size_t>(std::max<int64_t>(limit.value_or(0), 0)), opDelegate));
    return snapshotsJSON(snapshots);
  }
  if (version == BackupSetVersion::version5) {
    Json buckets = TRY(server.kiv5Backups.buckets({storageLocationDbId, backupSetUUID, {}, encryptionPassword}));
    std::ranges::sort(buckets.get_ref<Json::array_t&>(), {},
                      [](const Json& bucket) { return json::text(bucket, "BucketName"); });
    return Json{{"kiv5Buckets", std::move(buckets)}};
  }

  const auto uuids =
      TRY(BackupRecordReader(set.slfs, backupSetUUID, set.decryptor.get()).backupFolderUUIDs(opDelegate));
  auto folders = TRY(inParallel(
      uuids, [&](const std::string& uuid) { return backupFolderJSON(set, backupSetUUID, uuid, opDelegate); }));
  std::ranges::sort(folders, {}, [](const Json& folder) {
    return std::pair(json::text(folder, "name"), json::text(folder, "uuid"));
  });
  return Json{{"backupFolderInfos", folders}};
}

Result<Tree> treeWithBlobLoc(KivServer& server, const BlobLoc& blobLoc, int64_t storageLocationDbId,
                             const std::string& backupSetUUID, const std::optional<std::string>& encryptionPassword) {
  const auto set = TRY(openBackupSet(server, storageLocationDbId, backupSetUUID, encryptionPassword));
  BufferSet buffers("tree");
  BlobLocReader reader(set.slfs, backupSetUUID, set.decryptor.get());
  server.cacheCleanup->scheduleForStorageLocationDbId(storageLocationDbId, backupSetUUID);
  return reader.treeWithBlobLoc(blobLoc, buffers, &server.opDelegate());
}

// --- Records ---

Result<Json> backupRecordsJSON(KivServer& server, const BackupRecordsRequest& request, std::optional<Date> startDate,
                               std::optional<int64_t> limit) {
  // Later pages go on in the listing of the first one.
  const auto set = TRY(openBackupSet(server, request.storageLocationDbId, request.backupSetUUID,
                                     request.encryptionPassword, startDate ? OpeningTime() : Clock::now()));
  const BackupRecordReader reader(set.slfs, request.backupSetUUID, set.decryptor.get());
  const auto page = TRY(reader.reverseChronoBackupRecordsForBackupFolderUUID(
      request.backupFolderUUID, startDate, static_cast<size_t>(std::max<int64_t>(limit.value_or(0), 0)),
      &server.opDelegate()));
  Json records = Json::array();
  for (const BackupRecord& record : page.backupRecords) records.push_back(record.toJSON());
  Json answer{{"backupRecords", std::move(records)}};
  json::setDate(answer, "nextStartDate", page.nextStartDate);
  return answer;
}

Result<Json> backupRecordJSON(KivServer& server, const BackupRecordsRequest& request,
                              const std::optional<std::string>& relativePath, bool includeErrors) {
  const auto set = TRY(openBackupSet(server, request.storageLocationDbId, request.backupSetUUID,
                                     request.encryptionPassword, relativePath ? OpeningTime() : Clock::now()));
  const BackupRecordReader reader(set.slfs, request.backupSetUUID, set.decryptor.get());
  OpDelegate* const opDelegate = &server.opDelegate();
  auto path = relativePath;
  if (!path)
    path = TRY(reader.relativePathOfLatestBackupRecordForBackupFolderUUID(request.backupFolderUUID, opDelegate));
  if (!path) return fail(KivServer::errorDomain, code::kNotFound, "no backup record found");
  const auto errors = includeErrors ? BackupRecord::Errors::listed : BackupRecord::Errors::counted;
  const auto record = TRY(reader.backupRecordWithRelativePath(*path, opDelegate, errors));
  return record.toJSON();
}

}  // namespace kiv
