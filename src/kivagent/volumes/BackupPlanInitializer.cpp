/*
 * Fills in the missing mount points of a plan's folders by looking up the volume that holds each
 * path.
 */
#include "kivagent/volumes/BackupPlanInitializer.h"

namespace kiv {

Result<> BackupPlanInitializer::intializeBackupFolderPlanMountPointsForBackupPlan(BackupPlan& plan,
                                                                                  VolumeLookup& volumes) {
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    const std::string path = folder.localPath.value_or("");
    // A mount point that is already set stays, so a second call looks up just those still missing.
    if (folder.allDrives || folder.useDiskIdentifier || folder.localMountPoint || path.empty() ||
        path.starts_with("//"))
      continue;
    Volume volume = TRY(volumes.volumeForPath(path));
    folder.localMountPoint = std::move(volume.mountPoint);
  }
  return {};
}

}  // namespace kiv
