#pragma once

#include "kivagent/run/PreparedRun.h"
#include "storage/VolumeLookup.h"

// Where the folders of a plan are, as volumes come, go and get mounted elsewhere.
namespace kiv {

// The volume of a folder that is known by its disk. Copies of a disk have the same identifier: among them, the folder's
// mount point decides.
Result<Volume> volumeOfFolder(const BackupFolderPlan& folder, VolumeLookup& volumes);

// Fails when several volumes have the identifier of the folder's disk, as copies of a disk do.
Result<> checkIsOnlyOne(const BackupFolderPlan& folder, const VolumeManager& volumes);

// Returns the folder with its present place, or as it is if its volume isn't there or is a network share.
BackupFolderPlan withCurrentPlace(BackupFolderPlan folder, VolumeManager& volumes);

// Whether a folder plan that stands for all drives includes this one.
enum class DriveChoice { included, excludedByPlan, holdsBackups, unsuitable };
DriveChoice choiceOfDrive(const BackupFolderPlan& allDrives, const Volume& volume, const StorageLocation& location);

// The folders of the backup set that are whole drives, also of drives that aren't there now. Sorted by UUID.
Result<std::vector<BackupFolderInfo>> driveFoldersInSet(Run& run, const PreparedRun& prepared);

// The plan as it is carried out: with a folder for each drive in place of "all drives". A drive keeps the folder that
// it has in the backup set.
Result<BackupPlan> expandedBackupPlan(Run& run, const PreparedRun& prepared);

}  // namespace kiv
