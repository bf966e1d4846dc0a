#pragma once

#include "kivagent/run/PreparedRun.h"

// The backup records that a run writes: one for each folder that is done, and for the others one at each checkpoint.
namespace kiv {

class BackupPass;

// Writes a complete record, unless the latest one is as good, and removes the incomplete ones. Errors are the run's.
void finishFolder(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder, std::shared_ptr<const Node> node);

// An incomplete one, in place of the last such. From then on, the node's trees can be read.
Result<> saveInProgressBackupRecord(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder,
                                    std::shared_ptr<const Node> node);
// Of all folders. Only while no worker runs. False when the run can't go on.
bool saveInProgressBackupRecords(BackupPass& pass);

}  // namespace kiv
