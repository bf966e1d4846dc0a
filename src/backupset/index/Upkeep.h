#pragma once

#include <cstdint>
#include <functional>

#include "backupset/index/BackupSetDB.h"

// The index file as a whole: its cache, its pages, its size.
namespace kiv {

// Holds for this connection, until it is closed. Positive numbers are pages, negative ones KiB.
Result<int64_t> cacheSize(Connection& db);
Result<> setCacheSize(Connection& db, int64_t size);

// Changes when another connection has changed the file.
Result<int64_t> dataVersion(Connection& db);

struct PageStatistics {
  uint64_t pageSize = 0;  // bytes
  uint64_t pageCount = 0;
  uint64_t freePageCount = 0;
  int32_t autoVacuum = 0;  // 0 none, 1 full, 2 incremental
};
Result<PageStatistics> pageStatistics(Connection& db);

// The next two functions give the space of free pages back to the disk, and then empty the log. A stop check may be
// absent.
//
// For a file with incremental auto-vacuum. Others can use the index between the chunks, and the stop check is asked
// before each; what is done by then stays done.
Result<> incrementalVacuumInChunksOfPages(BackupSetDB& index, uint64_t pages, const std::function<bool()>& shouldStop);
// For any other file, which has incremental auto-vacuum from then on. It is written anew: that needs as much space
// again beside the file and in db.temporaryDirectory(), and everybody waits. The stop check is asked every second on
// another thread; a stop fails with SQLite's code 9 and leaves the file as it was.
Result<> vacuumAndEnableIncrementalAutoVacuum(BackupSetDB& index, const std::function<bool()>& shouldStop);

// Reads the whole file, and fails with SQLite's code 11 if it is damaged, which other statements may not notice. The
// stop check is asked as above.
Result<> checkIntegrity(BackupSetDB& index, const std::function<bool()>& shouldStop);

// Failures are only reported in the agent's log: the log of the database just stays long until the next time.
void checkpointAndTruncateWAL(BackupSetDB& index);

}  // namespace kiv
