#include "kivagent/run/PreparedRun.h"

#include <algorithm>

#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/BackupSetInitializer.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/BackupSetFiles.h"
#include "kivagent/run/EarlierSet.h"
#include "kivagent/run/IndexRebuild.h"
#include "kivagent/run/OtherAgents.h"
#include "kivagent/run/RunFolders.h"
#include "kivagent/run/SourceVolumes.h"
#include "kivagent/volumes/BackupPlanInitializer.h"
#include "platform/Computer.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

std::unexpected<Error> failure(std::string text) {
  return fail(RunControl::errorDomain, -1, std::move(text));
}

// Changes the agent's plan, and the run's with it.
Result<> changePlan(Run& run, PreparedRun& prepared, const std::function<void(BackupPlan&)>& change) {
  prepared.plan = TRY(run.environment.services.changeBackupPlan(run.planDbId(), change));
  return {};
}

// Volumes may have moved since the plan was saved. A folder that its user has edited meanwhile stays as it is.
Result<> updateFolderPlaces(Run& run, PreparedRun& prepared) {
  BackupPlan current = prepared.plan;
  if (!current.backupFolderPlanMountPointsAreInitialized) {
    run.environment.volumes.reload();  // a disk that was mounted a moment ago may not be in the list yet
    TRY(BackupPlanInitializer::intializeBackupFolderPlanMountPointsForBackupPlan(current, run.environment.volumes));
  }
  current.backupFolderPlanMountPointsAreInitialized = true;
  for (auto& [uuid, folder] : current.backupFolderPlansByUUID)
    folder = withCurrentPlace(folder, run.environment.volumes);
  if (json::equal(current.toJSON(), prepared.plan.toJSON())) return {};
  return changePlan(run, prepared, [&](BackupPlan& saved) {
    saved.backupFolderPlanMountPointsAreInitialized = true;
    for (auto& [uuid, folder] : saved.backupFolderPlansByUUID) {
      const auto before = prepared.plan.backupFolderPlansByUUID.find(uuid);
      if (before != prepared.plan.backupFolderPlansByUUID.end() && folder.isEqualToBackupFolderPlan(before->second))
        folder = current.backupFolderPlansByUUID.at(uuid);
    }
  });
}

std::optional<Date> retainUntil(const Run& run, const PreparedRun& prepared) {
  if (run.request.mode == RunRequest::kCleanupOnly) return std::nullopt;
  return prepared.uploadOptions(nullptr, nullptr).lockUntil();
}

Result<> openStorageLocation(Run& run, PreparedRun& prepared) {
  prepared.plan = run.request.plan;
  StorageLocation& location = prepared.storageLocation = run.request.storageLocation;
  const StorageLocationOptions options{
      .tempRelativePath = BackupSetPaths(prepared.plan.planUUID).temp(),
      .allowConstrainedNetworkAccess = !prepared.plan.preventBackupOnConstrainedNetworks,
      .allowExpensiveNetworkAccess = !prepared.plan.preventBackupOnExpensiveNetworks};
  auto slfs = TRY(StorageLocationFS::open(location, run.environment.storage, &run.control, options));
  prepared.slfs = std::make_unique<const StorageLocationFS>(std::move(slfs));
  if (location.provider().isS3Compatible && location.s3BucketVersioningIsOn)
    run.log.writeLine(
        fmt::format("S3 bucket versioning: {}", *location.s3BucketVersioningIsOn ? "enabled" : "disabled"));
  return {};
}

// --- The backup set ---

// Returns the version of the stored backup set; `none` if this run begins a new one. Fails if files are missing: new
// keys would make older data unreadable, so a key set is made only where there is nothing else.
Result<BackupSetVersion> checkStoredSet(Run& run, const PreparedRun& prepared, const BackupSetPaths& paths) {
  const StorageLocationFS& slfs = *prepared.slfs;
  const auto items = slfs.itemsByNameInDirectoryWithRelativePath(paths.directory(), &run.control);
  if (!items && items.error().isNotFound()) return BackupSetVersion::none;
  TRY(items);
  const auto isThere = [&](const std::string& name) { return items->contains(lastPathComponent(name)); };
  const char* const kData[] = {"backupfolders",   "treepacks", "blobpacks", "largeblobpacks",
                               "standardobjects", "snapshots", "blobs",     "buckets"};
  const BackupSetVersion version = versionOfBackupSet(*items);
  if (std::ranges::none_of(kData, isThere)) return version;
  const auto isMissing = [&](const std::string& path) {
    return failure(fmt::format("File {} in directory {} is missing", lastPathComponent(path), prepared.plan.planUUID));
  };
  if (prepared.plan.isEncrypted && !isThere(paths.keySet()) && !isThere(paths.keySetCopies()))
    return isMissing(paths.keySet());
  if (version == BackupSetVersion::none) return isMissing(paths.backupFoldersJSON());
  if (version == BackupSetVersion::today) {
    if (!isThere("buckets") || run.request.mode == RunRequest::kCleanupOnly) return version;
    const BackupRecordReader reader(*prepared.slfs, prepared.plan.planUUID, nullptr);
    return TRY(reader.unfinishedFolderUUIDs(&run.control)).empty() ? version : BackupSetVersion::version5;
  }
  if (run.request.mode == RunRequest::kCleanupOnly)
    return failure(fmt::format("Backup set {} holds data of an earlier version, which the next backup takes over",
                               prepared.plan.planUUID));
  return version;
}

Result<> openKeySet(Run& run, PreparedRun& prepared) {
  if (!prepared.plan.isEncrypted || prepared.encryptor) return {};
  std::tie(prepared.encryptor, prepared.decryptor) = TRY(cryptorsFor(openPlanKeySet(
      *prepared.slfs, prepared.plan.planUUID, prepared.plan.planDbId, run.environment.storage.secrets, &run.control)));
  return {};
}

// Saves the one field that the initializer sets.
class InitializedFlag final : public PlanStore {
 public:
  InitializedFlag(Run& run) : run_(run) {}
  Result<BackupPlan> saveBackupPlan(const BackupPlan& plan) override {
    return run_.environment.services.changeBackupPlan(
        run_.planDbId(), [&](BackupPlan& saved) { saved.backupSetIsInitialized = plan.backupSetIsInitialized; });
  }

 private:
  Run& run_;
};

// Removes what interrupted jobs were about to write, and nothing else.
Result<> emptyTemporaryDirectory(Run& run, const PreparedRun& prepared, const std::string& directory) {
  if (!prepared.slfs->usesTempFiles()) return {};
  const auto items = TRY(prepared.slfs->itemsByNameIfPresent(directory, &run.control));
  for (const auto& [name, item] : items) {
    if (!BackupSetPaths::isBackupSetUUID(name)) continue;  // not a job's file
    const std::string path = stringByAppendingPathComponent(directory, name);
    if (const auto removed = prepared.slfs->removeFileAtRelativePath(path, {}, &run.control); !removed)
      LOG_ERROR("error removing temp file {}: {}", path, removed.error());
  }
  return {};
}

Result<BackupConfig> readConfig(Run& run, const PreparedRun& prepared, const std::string& path) {
  CachedFile file(*prepared.slfs, prepared.plan.planUUID, path);
  const Bytes content = TRY(file.fetch(&run.control));
  Json document = json::parse(content).value_or(Json());
  if (!document.is_object()) return failure(path + " is damaged");
  const std::string computerName = Computer::name();
  if (run.request.mode != RunRequest::kCleanupOnly && json::text(document, "computerName") != computerName) {
    LOG_INFO("rewriting backupconfig.json because computer name changed");
    document["computerName"] = computerName;
    TRY(file.writeData(bytesOf(json::write(document)), retainUntil(run, prepared), &run.control));
  }
  return BackupConfig::fromJSON(document);
}

// Without these files, locked data could not be read.
Result<> lockFixedFiles(Run& run, const PreparedRun& prepared, const BackupSetPaths& paths) {
  const auto until = retainUntil(run, prepared);
  if (!until) return {};
  if (prepared.plan.isEncrypted) TRY(prepared.slfs->lockFileAtRelativePath(paths.keySet(), *until, &run.control));
  TRY(prepared.slfs->lockFileAtRelativePath(paths.backupConfig(), *until, &run.control));
  return prepared.slfs->lockFileAtRelativePath(paths.backupFoldersJSON(), *until, &run.control);
}

// The first backups may have been stored before the location's disk was mounted. The set then begins anew on the disk.
Result<> leaveHiddenSet(Run& run, PreparedRun& prepared) {
  const StorageLocationFS& slfs = *prepared.slfs;
  const std::string set = stringByAppendingPathComponent(slfs.pathPrefix(), prepared.plan.planUUID);
  if (!prepared.plan.backupSetIsInitialized || !prepared.storageLocation.provider().isFolder || !isHiddenByMount(set))
    return {};
  run.log.writeLine(fmt::format("The backups so far lie in {} on the disk below, where a mounted one hides them now. "
                                "A new backup set begins on that.",
                                set));
  prepared.plan.backupSetIsInitialized = false;
  return CachedFile::removeCacheDirForStorageLocationDbId(run.storageLocationDbId(), prepared.plan.planUUID);
}

Result<> openBackupSet(Run& run, PreparedRun& prepared) {
  const BackupSetPaths paths(prepared.plan.planUUID);
  const StorageLocationFS& slfs = *prepared.slfs;
  const BackupSetVersion stored = TRY(checkStoredSet(run, prepared, paths));
  if (stored == BackupSetVersion::none) TRY(leaveHiddenSet(run, prepared));
  if (stored == BackupSetVersion::version60 || stored == BackupSetVersion::version5) {
    TRY(openKeySet(run, prepared));
    TRY(stored == BackupSetVersion::version5 ? migrateCommits(run, prepared) : migrateSnapshots(run, prepared));
  }
  if (run.request.mode != RunRequest::kCleanupOnly) {
    InitializedFlag flag(run);
    BackupSetInitializer initializer(prepared.plan, slfs, run.environment.storage.secrets, retainUntil(run, prepared));
    prepared.plan = TRY(initializer.initializeBackupSet(flag, &run.control));
    if (stored == BackupSetVersion::none) run.log.writeLine("Initialized empty backup set");
  }
  if (run.validates()) TRY(clearSetCache(run));  // not before: a set that has lost its keys gets them back from there
  TRY(openKeySet(run, prepared));
  prepared.config = TRY(readConfig(run, prepared, paths.backupConfig()));
  TRY(lockFixedFiles(run, prepared, paths));
  if (prepared.config.blobIdentifierType != BackupConfig::kSHA1 &&
      prepared.config.blobIdentifierType != BackupConfig::kSHA256)
    return failure("Unknown blob identifier type in backup configuration.");

  prepared.blobLocReader = std::make_unique<BlobLocReader>(slfs, prepared.plan.planUUID, prepared.decryptor.get());
  prepared.backupRecordReader =
      std::make_unique<BackupRecordReader>(slfs, prepared.plan.planUUID, prepared.decryptor.get());
  return {};
}

Result<> openIndex(Run& run, PreparedRun& prepared) {
  const std::string& planUUID = prepared.plan.planUUID;
  const std::string cacheDir = CachedFile::cacheDirForStorageLocationDbId(run.storageLocationDbId(), planUUID);
  const bool fileExisted = BackupSetDB::exists(cacheDir);
  prepared.index = TRY(BackupSetDB::open(cacheDir, run.request.storageLocation.providerType));
  TRY(prepared.index->setUncommittedInvalid());
  const std::vector<std::string> known = TRY(prepared.index->relativePathsOfBackupRecords());
  const bool wasComplete = TRY(prepared.index->isInitialized());
  TRY(loadIndex(run, prepared, fileExisted));
  return lookForOtherAgents(run, prepared, {known.begin(), known.end()}, wasComplete);
}

}  // namespace

Result<> openForLog(Run& run, PreparedRun& prepared) {
  if (!prepared.slfs) TRY(openStorageLocation(run, prepared));
  return openKeySet(run, prepared);
}

Result<> prepareRun(Run& run, PreparedRun& prepared) {
  run.progress.phase = RunPhase::starting;
  TRY(openStorageLocation(run, prepared));
  if (prepared.plan.needsKiv5Buckets && run.request.mode != RunRequest::kCleanupOnly)
    prepared.plan = TRY(run.environment.services.addKiv5Buckets(run.planDbId(), run.control));
  TRY(updateFolderPlaces(run, prepared));
  TRY(openBackupSet(run, prepared));
  TRY(storeBackupPlan(run, prepared));
  TRY(openIndex(run, prepared));
  if (!prepared.othersWrite) TRY(emptyTemporaryDirectory(run, prepared, BackupSetPaths(prepared.plan.planUUID).temp()));
  prepared.expandedPlan = TRY(expandedBackupPlan(run, prepared));
  prepared.writer = std::make_unique<BackupSetWriter>(*prepared.slfs, prepared.expandedPlan, prepared.encryptor.get(),
                                                      prepared.decryptor.get(), prepared.config.blobIdentifierType,
                                                      *prepared.index, run.validates());
  TRY(prepared.writer->findLostPacks(&run.control));
  TRY(openFolders(run, prepared));
  return {};
}

}  // namespace kiv
