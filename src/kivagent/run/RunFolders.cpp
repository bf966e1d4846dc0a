#include "kivagent/run/RunFolders.h"

#include <algorithm>
#include <filesystem>

#include "core/base/Text.h"
#include "kivagent/run/BackupSetFiles.h"
#include "kivagent/run/EarlierSet.h"
#include "kivagent/run/KeptFiles.h"
#include "kivagent/run/SourceVolumes.h"
#include "kivagent/source/LocalSource.h"
#include "kivagent/source/ReaderSource.h"
#include "kivagent/source/ShareSource.h"
#include "kivagent/source/SnapshotSource.h"
#include "storage/shares/NetworkVolumes.h"

namespace kiv {
namespace {

Result<> storeFolderInfo(Run& run, const PreparedRun& prepared, const BackupFolderPlan& plan) {
  CachedFile file(*prepared.slfs, prepared.plan.planUUID,
                  BackupSetPaths(prepared.plan.planUUID).backupFolderInfo(plan.backupFolderUUID));
  const auto stored = file.fetch(&run.control);
  if (stored) return {};
  if (!stored.error().isNotFound()) return fail(stored.error());

  const BackupFolderInfo info{.uuid = plan.backupFolderUUID,
                              .name = plan.localPath
                                          ? lastPathComponent(*plan.localPath)
                                          : plan.volumeName.value_or(lastPathComponent(plan.relativePath.value_or(""))),
                              .storageClass = plan.blobStorageClass.value_or("STANDARD"),
                              .localMountPoint = plan.localMountPoint,
                              .diskIdentifier = plan.diskIdentifier,
                              .localPath = plan.localPath};
  TRY(writeSetFile(run, prepared, file, info.toJSON()));
  run.environment.delegate.kivServerBackupFolderWasCreated(run.storageLocationDbId(), prepared.plan.planUUID, info);
  return {};
}

Result<std::string> pathOnVolume(const std::string& localPath, const std::string& mountPoint) {
  if (localPath != mountPoint && !localPath.starts_with(slashed(mountPoint)))
    return fail(RunControl::errorDomain, -1,
                fmt::format("local path {} doesn't match mount point {}", localPath, mountPoint));
  const std::string path = localPath.substr(mountPoint.size());
  return path.starts_with('/') ? path : "/" + path;
}

Error volumeNotFound(const BackupFolderPlan& plan) {
  std::string text = "Volume not found for backup folder " + plan.localPath.value_or("");
  if (!plan.useDiskIdentifier && plan.localMountPoint)
    text += fmt::format(
        R"(: nothing is mounted at {}. If the folder is on another volume for good, set its "localMountPoint" to "/".)",
        *plan.localMountPoint);
  return {RunControl::errorDomain, code::kNotFound, std::move(text)};
}

Result<BackupRunnerFolder::Location> locate(Run& run, const BackupFolderPlan& plan) {
  VolumeManager& volumes = run.environment.volumes;
  const std::string localPath = plan.localPath.value_or("");
  if (localPath.starts_with("//")) {
    const std::string share = plan.localMountPoint.value_or("");
    std::string relativePath = TRY(pathOnVolume(localPath, share));
    return BackupRunnerFolder::Location{
        .mountPoint = share, .relativePath = std::move(relativePath), .volumeName = share};
  }
  const auto volume = plan.useDiskIdentifier ? volumeOfFolder(plan, volumes)
                      : plan.localMountPoint ? volumes.volumeForMountPoint(*plan.localMountPoint)
                                             : volumes.volumeForPath(localPath);
  if (!volume) return fail(volumeNotFound(plan));

  BackupRunnerFolder::Location location{
      .mountPoint = volume->mountPoint, .volumeName = volume->volumeName, .isOfOneUser = volume->owner != 0};
  if (plan.useDiskIdentifier) {
    if (!plan.relativePath)
      return fail(RunControl::errorDomain, -1,
                  "missing relative-path value for backup folder plan " + plan.backupFolderUUID);
    location.relativePath = *plan.relativePath;
    return location;
  }
  if (!plan.localPath)
    return fail(RunControl::errorDomain, -1,
                "missing local-path value for backup folder plan " + plan.backupFolderUUID);
  location.relativePath = TRY(pathOnVolume(localPath, volume->mountPoint));
  return location;
}

Result<bool> isMounted(const BackupRunnerFolder::Location& location) {
  if (location.mountPoint.starts_with("//")) return true;
  return isMountPoint(location.mountPoint);
}

Result<BackupRunnerFolder::Location> locateNow(Run& run, const BackupFolderPlan& plan) {
  const std::string localPath = plan.localPath.value_or("");
  // Opening the folder also mounts a disk that is only mounted on its first use.
  if (run.request.backsUp() && localPath.starts_with('/') && !localPath.starts_with("//"))
    (void)LocalSource(localPath).openDirectory("/");
  auto location = locate(run, plan);
  if (location && TRY(isMounted(*location))) return location;
  // The list of volumes may be a moment old, and nobody is told when a directory above a mount point gets another name.
  run.environment.volumes.reload();
  return locate(run, plan);
}

// All folders of a volume share one snapshot. Null when it can't be had: then the volume is read live.
std::shared_ptr<APFSSnapshot> snapshotOf(Run& run, PreparedRun& prepared, const Volume& volume) {
  if (!run.request.backsUp() || !prepared.plan.useAPFSSnapshots || !APFSSnapshot::isPossible(volume)) return nullptr;
  const auto [snapshot, isNew] = prepared.snapshots.try_emplace(volume.mountPoint);
  if (!isNew) return snapshot->second;
  run.progress.phase = RunPhase::creatingSnapshot;
  const std::string name = fmt::format("{} ({})", volume.volumeName, volume.mountPoint);
  run.log.writeLine("Creating btrfs snapshot for " + name);
  auto created = APFSSnapshot::create(volume, prepared.plan.planUUID);
  run.progress.phase = RunPhase::starting;
  if (created) {
    run.log.writeLine("Created btrfs snapshot for " + name);
    snapshot->second = *std::move(created);
  } else if (created.error().code() == posix::kETXTBSY) {
    run.log.writeLine("A swap file is in use there, which rules out snapshots; reading files live");
  } else {
    run.errors.errorOccurred(created.error());
  }
  return snapshot->second;
}

Result<std::unique_ptr<Source>> openSource(Run& run, PreparedRun& prepared,
                                           const BackupRunnerFolder::Location& location) {
  if (!location.mountPoint.starts_with("//")) {
    const std::string path = stringByAppendingPathComponent(location.mountPoint, location.relativePath);
    if (run.environment.openSource) return run.environment.openSource(path);
    const Volume volume = TRY(run.environment.volumes.volumeForMountPoint(location.mountPoint));
    if (KivReaderExecutor::isNeededFor(volume))
      return std::make_unique<ReaderSource>(
          path, std::make_unique<KivReaderExecutor>(volume.owner, run.environment.readerProgram, &run.control));
    if (auto snapshot = snapshotOf(run, prepared, volume)) return SnapshotSource::open(path, std::move(snapshot));
    return std::make_unique<LocalSource>(path);
  }
  auto volume = TRY(acquireNetworkVolume(run.environment.storage.networkVolumes, location.mountPoint));
  return std::make_unique<ShareSource>(std::move(volume), location.relativePath);
}

struct LatestRecords {
  std::shared_ptr<const BackupRecord> any, complete;
};

// Reads the latest records. Damaged ones are left out, as if they had never been made.
Result<LatestRecords> readLatestRecords(Run& run, const PreparedRun& prepared, const std::string& folderUUID) {
  LatestRecords latest;
  const BackupRecordReader& reader = *prepared.backupRecordReader;
  for (const std::string& path : TRY(prepared.index->reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
           folderUUID, WhichRecords::readable))) {
    auto read = reader.backupRecordWithRelativePath(path, &run.control);
    if (!read && !reader.locationAnswersFor(path, &run.control)) return fail(read.error());
    if (!read) {
      run.log.writeLine(fmt::format("Unable to read backup record {}: {}", path, read.error().description()));
      continue;
    }
    const auto record = std::make_shared<const BackupRecord>(*std::move(read));
    if (!latest.any) latest.any = record;
    if (!record->isComplete) continue;
    latest.complete = record;
    break;
  }
  return latest;
}

BackupRunnerFolder::MountPoints mountPointsNow(const VolumeManager& volumes) {
  BackupRunnerFolder::MountPoints mountPoints;
  for (const auto& mounted : readMountTable().value_or(std::vector<MountedFileSystem>())) {
    if (mounted.isPseudo() && mounted.type != "autofs")  // autofs mounts a disk on its first use
      mountPoints.pseudo.push_back(mounted.mountPoint);
    // Where ZFS shows its snapshots, they have all files once more.
    if (mounted.type == "zfs") mountPoints.pseudo.push_back(slashed(mounted.mountPoint) + ".zfs");
  }
  // Volumes of containers don't count, although they lie in pseudo file systems, too. Nor do those of single users.
  for (const Volume& volume : volumes.mountedVolumes())
    if (!volume.dontBrowse && volume.owner == 0) mountPoints.volumes.push_back(volume.mountPoint);
  mountPoints.volumes.emplace_back("/run/media");  // of removable disks, which may be away
  return mountPoints;
}

// The paths of the backup sets at the storage location, if that is on this computer. If they were backed up, each run
// would store again what the one before has stored.
Result<std::vector<std::string>> pathsOfOwnSets(Run& run, const PreparedRun& prepared) {
  std::vector<std::string> paths;
  const std::string& location = prepared.slfs->pathPrefix();
  const bool isHere = prepared.storageLocation.provider().isFolder && !location.starts_with("//");
  if (!isHere || !run.request.backsUp()) return paths;
  for (const auto& [name, item] : TRY(prepared.slfs->itemsByNameIfPresent("/", &run.control)))
    if (item.isDirectory && BackupSetPaths::isBackupSetUUID(name))
      std::ranges::copy(TRY(pathsOfDirectory(slashed(location) + name)), std::back_inserter(paths));
  return paths;
}

// Returns the paths as they are below the folder's own path, which may lead through links.
std::vector<std::string> pathsSeenFrom(const std::string& folder, std::vector<std::string> paths) {
  std::error_code error;
  const std::string real = slashed(std::filesystem::canonical(folder, error).string());
  for (std::string& path : paths)
    if (!error && path.starts_with(real)) path.replace(0, real.size(), slashed(folder));
  return paths;
}

// What became of one folder of the plan.
enum class FolderState {
  open,    // it is among the run's folders
  absent,  // its volume is not there, which is no error
  unfit,   // left out by the plan's rules, or because of an error that the run has noted
};

Result<FolderState> openFolder(Run& run, PreparedRun& prepared, const BackupFolderPlan& plan,
                               const BackupRunnerFolder::MountPoints& mountPoints) {
  const std::string& uuid = plan.backupFolderUUID;
  if (run.request.mode != RunRequest::kCleanupOnly) TRY(storeFolderInfo(run, prepared, plan));
  auto [latest, latestComplete] = TRY(readLatestRecords(run, prepared, uuid));

  const auto isMissing = [&](const Error& error) {
    const std::string path = plan.localPath.value_or("");
    if (error.isNotFound() && plan.skipIfNotMounted) {
      run.log.writeLine(
          fmt::format("Skipping {} because volume {} is not mounted", path, plan.localMountPoint.value_or("")));
      return FolderState::absent;
    }
    if (error.isNotFound() && !run.request.backsUp()) {
      run.log.writeLine(fmt::format("Volume for {} is not mounted; applying retention/cleanup only", path));
      return FolderState::absent;
    }
    run.errors.errorOccurred(error);
    return FolderState::unfit;
  };
  const auto location = locateNow(run, plan);
  if (!location) return isMissing(location.error());
  // With "all drives", the plan itself doesn't contain the folder: there, copies of a disk have a folder each.
  if (plan.useDiskIdentifier && run.request.backsUp() && prepared.plan.backupFolderPlansByUUID.contains(uuid))
    if (const auto only = checkIsOnlyOne(plan, run.environment.volumes); !only) return isMissing(only.error());
  auto source = openSource(run, prepared, *location);
  if (!source && !run.request.backsUp()) {
    run.log.writeLine(fmt::format("{} can't be mounted; applying retention/cleanup only", location->mountPoint));
    return FolderState::absent;
  }
  if (!source) {
    run.errors.errorOccurred(source.error().errorWithModifiedDescription(
        fmt::format("{}: {}", location->mountPoint, source.error().description())));
    return FolderState::unfit;
  }
  auto created = BackupRunnerFolder::create(plan, *location, *std::move(source), mountPoints);
  if (!created) {
    run.errors.errorOccurred(created.error());
    return FolderState::unfit;
  }
  BackupRunnerFolder& folder = **created;
  // If the volume has gone meanwhile, the folder that was opened may be an empty mount point.
  if (!TRY(isMounted(*location))) return isMissing(volumeNotFound(plan));
  for (const std::string& reason : folder.unusableExclusions())
    run.log.writeLine(fmt::format("{}: Ignoring an exclusion: {}", folder.realLocalPath(), reason));
  if (folder.volumeIsExcluded()) {
    run.log.writeLine("Not backing up volume because the plan's rules exclude it: " + folder.realMountPoint());
    return FolderState::unfit;
  }
  if (latest && !latest->kiv5TreeBlobKey.is_null()) {
    auto converted = convertKiv5BackupRecord(run, prepared, *latest);
    if (!converted) run.errors.errorOccurred(converted.error(), folder);
    if (latestComplete == latest) latestComplete = converted.value_or(nullptr);
    latest = std::move(converted).value_or(nullptr);
  }
  folder.countOfLostPacks = prepared.writer->countOfLostPacks();
  folder.latestBackupRecord = std::move(latest);
  folder.latestCompleteBackupRecord = std::move(latestComplete);
  if (run.request.backsUp() && run.request.plan.keepDeletedFiles) TRY(findKeptFiles(run, prepared, folder));
  prepared.folders.push_back(*std::move(created));
  return FolderState::open;
}

// Where changes are not known, or don't say enough, the whole folder is read.
void markForFullScan(Run& run, const PreparedRun& prepared, const BackupRunnerFolder& folder) {
  const std::string& path = folder.realLocalPath();
  const auto mark = [&](std::string_view reason) {
    run.changes.addSubtreeRealPath(path);
    run.log.writeLine(fmt::format("{}: {}; rescanning all folders", path, reason));
  };
  if (path.starts_with("//")) mark("Network share");
  const auto& latest = folder.latestCompleteBackupRecord;
  if (!latest)
    mark("No complete backup record found");
  else if (latest->backupPlanJSON.is_null())
    mark("No backup plan found in latest backup record");
  else if (!BackupPlan::fromJSON(latest->backupPlanJSON).isEqualToBackupPlan(prepared.plan))
    mark("Backup plan changed");
  if (latest && latest->errorCount() > 0) mark("Errors found in latest backup record");
  const auto volume = run.environment.volumes.volumeForMountPoint(folder.realMountPoint());
  if (volume && volume->owner != 0) mark("User-mounted volume");
  if (volume && volume->fsTypeName == "nfs") mark("NFS volume");
}

}  // namespace

Result<> openFolders(Run& run, PreparedRun& prepared) {
  const auto mounted = mountPointsNow(run.environment.volumes);
  const auto ownSets = TRY(pathsOfOwnSets(run, prepared));
  bool anyAbsent = false;
  for (const auto& [uuid, plan] : prepared.expandedPlan.backupFolderPlansByUUID) {
    if (plan.skipDuringBackup) continue;
    auto mountPoints = mounted;
    std::ranges::move(pathsSeenFrom(plan.localPath.value_or(""), ownSets), std::back_inserter(mountPoints.pseudo));
    anyAbsent |= TRY(openFolder(run, prepared, plan, mountPoints)) == FolderState::absent;
  }
  if (!run.request.backsUp()) return {};
  for (const auto& folder : prepared.folders) {
    if (!run.validates()) markForFullScan(run, prepared, *folder);
    // A validating run reads everything, but may be stopped and leave its changes to the next one.
    if (const auto& latest = folder->latestCompleteBackupRecord)
      run.environment.fileChanges.checkFolder(run.changes, run.planDbId(), folder->uuid(), folder->realLocalPath(),
                                              latest->relativePath());
  }
  if (prepared.folders.empty() && !anyAbsent) return fail(RunControl::errorDomain, -1, "Nothing to back up.");
  return {};
}

}  // namespace kiv
