#pragma once

#include "core/base/Result.h"
#include "model/BackupPlan.h"
#include "storage/VolumeLookup.h"

namespace kiv::BackupPlanInitializer {

// Records where the volume of each folder is mounted, for folders that are known by their path. Folders on network
// shares are left alone. After an error, the folders before it have their mount points.
Result<> intializeBackupFolderPlanMountPointsForBackupPlan(BackupPlan& plan, VolumeLookup& volumes);

}  // namespace kiv::BackupPlanInitializer
