#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run does to go on with a backup set that an earlier version has written.
namespace kiv {

// Both write new records that point to the old data: from the snapshots of version 6.0, or the commits of version 5.
// The keys must be open. If a migration ends half way, the next run goes on with it.
Result<> migrateSnapshots(Run& run, const PreparedRun& prepared);
Result<> migrateCommits(Run& run, const PreparedRun& prepared);

// Converts a version-5 record to one with nodes, with which files can be compared.
Result<std::shared_ptr<const BackupRecord>> convertKiv5BackupRecord(Run& run, PreparedRun& prepared,
                                                                    const BackupRecord& record);

}  // namespace kiv
