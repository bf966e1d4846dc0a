#pragma once

#include "kivagent/run/PreparedRun.h"

// The backup records that a run writes: one for each folder that is done, and for the others one at each checkpoint.
namespace kiv {

class BackupPass;

// Writes a complete record, unless the latest one is as good, and removes the incomplete ones. Tells the run of errors.
void finishFolder(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder, std::shared_ptr<const Node> node);

// Writes an incomplete record, which replaces the last incomplete one. From then on, the node's trees can be read.
Result<> saveInProgressBackupRecord(Run& run, PreparedRun& prepared, BackupRunnerFolder& folder,
                                    std::shared_ptr<const Node> node);
// The same for all folders that are not done. Only while no worker runs. Returns false when the run can't go on.
bool saveInProgressBackupRecords(BackupPass& pass);

}  // namespace kiv
