#pragma once

#include "kivagent/run/PreparedRun.h"

// What the first run of a backup set does besides if an earlier version made the set.
namespace kiv {

// Give it records that point to the old data, from the snapshots of version 6.0 or the commits of version 5. The keys
// must be open. One that ends half way is gone on with by the next run.
Result<> migrateSnapshots(Run& run, const PreparedRun& prepared);
Result<> migrateCommits(Run& run, const PreparedRun& prepared);

// The same backup as a record with nodes, with which files can be compared.
Result<std::shared_ptr<const BackupRecord>> convertKiv5BackupRecord(Run& run, PreparedRun& prepared,
                                                                    const BackupRecord& record);

}  // namespace kiv
