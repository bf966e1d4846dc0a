#pragma once

#include "kivagent/run/PreparedRun.h"
#include "storage/VolumeLookup.h"

// Where the folders of a plan are, as volumes come, go and get mounted elsewhere.
namespace kiv {

// The volume of a folder that is known by its disk. Copies of a disk have the same identifier: among them it is the one
// where the folder says that it is mounted.
Result<Volume> volumeOfFolder(const BackupFolderPlan& folder, VolumeLookup& volumes);

// Fails when another volume answers to the identifier of the folder's disk, as a copy of the disk does.
Result<> checkIsOnlyOne(const BackupFolderPlan& folder, const VolumeManager& volumes);

// The folder with its place as it is now. One on a volume that isn't there, or on a network share, stays as it is.
BackupFolderPlan withCurrentPlace(BackupFolderPlan folder, VolumeManager& volumes);

// Whether a folder plan that stands for all drives includes this one.
enum class DriveChoice { included, excludedByPlan, holdsBackups, unsuitable };
DriveChoice choiceOfDrive(const BackupFolderPlan& allDrives, const Volume& volume, const StorageLocation& location);

// The folders of the backup set that are whole drives, also of those that aren't there now. By UUID.
Result<std::vector<BackupFolderInfo>> driveFoldersInSet(Run& run, const PreparedRun& prepared);

// The plan as it is carried out: with a folder for each drive in place of "all drives". A drive keeps the folder that
// it has in the backup set.
Result<BackupPlan> expandedBackupPlan(Run& run, const PreparedRun& prepared);

}  // namespace kiv
