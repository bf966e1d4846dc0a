#pragma once

#include "backupset/index/Upkeep.h"
#include "kivagent/run/PreparedRun.h"

namespace kiv {

enum class Compaction { none, incremental, full };
// Chooses what is worth its time. An index that was never compacted is written anew once, when enough of it is free.
Compaction compactionFor(const PageStatistics& pages);

// Why there is no room for writing the index anew; nothing when there is.
std::optional<std::string> shortfallForFullVacuum(const std::string& indexDirectory, const std::string& tempDirectory,
                                                  uint64_t usedBytes);

// At the end of a run: gives the space that removed records took in the index back to the disk. Never fails the run.
void compactBackupSetDB(Run& run, PreparedRun& prepared);

}  // namespace kiv
