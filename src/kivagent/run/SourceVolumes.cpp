#include "kivagent/run/SourceVolumes.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "kivagent/run/BackupSetFiles.h"
#include "platform/FileStatus.h"
#include "storage/local/FolderLocations.h"

namespace kiv {

Result<Volume> volumeOfFolder(const BackupFolderPlan& folder, VolumeLookup& volumes) {
  if (folder.localMountPoint)
    if (auto volume = volumes.volumeForMountPoint(*folder.localMountPoint);
        volume && volume->diskIdentifier == folder.diskIdentifier)
      return volume;
  return volumes.volumeForDiskIdentifier(folder.diskIdentifier.value_or(""));
}

Result<> checkIsOnlyOne(const BackupFolderPlan& folder, const VolumeManager& volumes) {
  std::vector<std::string> mountPoints;
  for (Volume& volume : volumes.mountedVolumes())
    if (volume.diskIdentifier == folder.diskIdentifier) mountPoints.push_back(std::move(volume.mountPoint));
  if (mountPoints.size() < 2) return {};
  return fail(
      RunControl::errorDomain, -1,
      fmt::format("{} and {} are copies of one disk, and nobody can tell which of them {} is on. Please unmount "
                  "one, or give it a UUID of its own.",
                  mountPoints[0], mountPoints[1], folder.localPath.value_or("the backup folder")));
}

BackupFolderPlan withCurrentPlace(BackupFolderPlan folder, VolumeManager& volumes) {
  if (folder.allDrives) return folder;
  if (folder.useDiskIdentifier) {
    const auto volume = volumeOfFolder(folder, volumes);
    if (!volume || volume->mountPoint == folder.localMountPoint || !checkIsOnlyOne(folder, volumes)) return folder;
    LOG_INFO("volume mount point changed from {} to {}", folder.localMountPoint.value_or(""), volume->mountPoint);
    folder.localMountPoint = volume->mountPoint;
    folder.localPath = stringByAppendingPathComponent(volume->mountPoint, folder.relativePath.value_or(""));
    return folder;
  }

  const std::string path = folder.localPath.value_or("");
  if (path.empty() || path.starts_with("//")) return folder;
  const auto volume = volumes.volumeForPath(path);
  if (!volume) {
    LOG_WARN("can't reconcile bfp identity for {}: {}", path, volume.error());
    return folder;
  }
  // While the folder's own volume isn't mounted, its path leads to the one around it, which says nothing about the
  // folder.
  const std::string known = slashed(folder.localMountPoint.value_or("/"));
  const bool isOfKnown = isAtOrBelow(path, known);
  if (isOfKnown && (volume->mountPoint == "/" || slashed(volume->mountPoint).size() < known.size())) return folder;
  folder.localMountPoint = volume->mountPoint;
  folder.diskIdentifier = volume->diskIdentifier;
  folder.relativePath = path.substr(std::min(path.size(), slashed(volume->mountPoint).size() - 1));
  return folder;
}

DriveChoice choiceOfDrive(const BackupFolderPlan& allDrives, const Volume& volume, const StorageLocation& location) {
  const auto isExcluded = [&](const Json& drive) {
    return json::text(drive, "diskIdentifier") == volume.diskIdentifier;
  };
  if (std::ranges::any_of(allDrives.excludedDrives, isExcluded)) return DriveChoice::excludedByPlan;
  if (folderOnVolume(location, volume) == "/") return DriveChoice::holdsBackups;
  const bool isOurs = volume.mountPoint.starts_with(KivAgentConstants::shared().applicationSupportDir);
  if (volume.dontBrowse || volume.mountPoint.empty() || volume.isSMB() || volume.isAFP() || isOurs)
    return DriveChoice::unsuitable;
  return DriveChoice::included;
}

namespace {

std::vector<Volume> drivesOf(Run& run, const PreparedRun& prepared, const BackupFolderPlan& allDrives) {
  std::vector<Volume> drives;
  for (Volume& volume : run.environment.volumes.mountedVolumes()) {
    switch (choiceOfDrive(allDrives, volume, prepared.storageLocation)) {
      case DriveChoice::excludedByPlan:
        run.log.writeLine("Not backing up volume because the plan excludes it: " + volume.volumeName);
        break;
      case DriveChoice::holdsBackups:
        run.log.writeLine(
            fmt::format("Not including storage-location volume {} in all-drives backup", volume.volumeName));
        break;
      case DriveChoice::unsuitable:
        break;
      case DriveChoice::included:
        const auto status = FileStatus::ofPath(volume.mountPoint);
        if (status) {
          drives.push_back(std::move(volume));
          break;
        }
        const std::string text =
            fmt::format("Not backing up volume {}: {}", volume.mountPoint, status.error().description());
        // What a user has mounted is mostly closed to all others.
        if (volume.owner != 0 || status.error().isNotFound())
          run.log.writeLine(text);
        else
          run.errors.errorOccurred(status.error().errorWithModifiedDescription(text));
    }
  }
  return drives;
}

// The UUID of the drive's folder in the set, or a new one. Folders of other copies of the drive are not taken.
std::string folderUUIDOf(const Volume& drive, const std::vector<Volume>& drives,
                         const std::vector<BackupFolderInfo>& stored, const std::string& storageClass) {
  std::string uuid;
  for (const BackupFolderInfo& info : stored) {
    if (info.diskIdentifier != drive.diskIdentifier || info.storageClass != storageClass) continue;
    if (info.localMountPoint == drive.mountPoint) return info.uuid;
    const bool isTaken = std::ranges::any_of(drives, [&](const Volume& other) {
      return other.diskIdentifier == drive.diskIdentifier && other.mountPoint == info.localMountPoint;
    });
    if (uuid.empty() && !isTaken) uuid = info.uuid;
  }
  return uuid.empty() ? stringWithRandomUUID() : uuid;
}

}  // namespace

Result<std::vector<BackupFolderInfo>> driveFoldersInSet(Run& run, const PreparedRun& prepared) {
  std::vector<BackupFolderInfo> folders;
  const auto uuids = prepared.backupRecordReader->backupFolderUUIDs(&run.control);
  if (!uuids && uuids.error().isNotFound()) return folders;
  if (!uuids) return fail(uuids.error());
  for (const std::string& uuid : *uuids) {
    const std::string path = BackupSetPaths(prepared.plan.planUUID).backupFolderInfo(uuid);
    auto content = prepared.slfs->contentsOfFileAtRelativePath(path, nullptr, &run.control);
    if (!content && content.error().isNotFound()) continue;
    if (!content) return fail(content.error());
    const Bytes bytes = TRY(decryptSetFile(prepared, *std::move(content)));
    const auto json = json::parse(bytes);
    if (!json)
      return fail(json.error().errorWithModifiedDescription(fmt::format("{}: {}", path, json.error().description())));
    auto info = BackupFolderInfo::fromJSON(*json);
    if (info.localMountPoint && info.localMountPoint == info.localPath && info.diskIdentifier)
      folders.push_back(std::move(info));
  }
  std::ranges::sort(folders, {}, &BackupFolderInfo::uuid);
  return folders;
}

Result<BackupPlan> expandedBackupPlan(Run& run, const PreparedRun& prepared) {
  BackupPlan plan = prepared.plan;
  auto& folders = plan.backupFolderPlansByUUID;
  const auto found = std::ranges::find_if(folders, [](const auto& entry) { return entry.second.allDrives; });
  if (found == folders.end()) return plan;
  if (folders.size() > 1)
    return fail(RunControl::errorDomain, -1, "invalid backup plan: all-drives selected plus additional folders");

  run.log.writeLine("Backing up all drives (except excluded items)");
  const BackupFolderPlan allDrives = found->second;
  auto stored = TRY(driveFoldersInSet(run, prepared));
  folders.clear();
  const auto drives = drivesOf(run, prepared, allDrives);
  for (const Volume& volume : drives) {
    BackupFolderPlan folder = allDrives;
    folder.allDrives = false;
    folder.useDiskIdentifier = true;
    folder.backupFolderUUID = folderUUIDOf(volume, drives, stored, allDrives.blobStorageClass.value_or("STANDARD"));
    std::erase_if(stored, [&](const BackupFolderInfo& info) { return info.uuid == folder.backupFolderUUID; });
    folder.name = folder.volumeName = volume.volumeName;
    folder.localPath = folder.localMountPoint = volume.mountPoint;
    folder.diskIdentifier = volume.diskIdentifier;
    folder.relativePath = "/";
    folders.emplace(folder.backupFolderUUID, std::move(folder));
  }
  return plan;
}

}  // namespace kiv
