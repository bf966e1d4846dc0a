#include "backupset/index/Upkeep.h"

#include <sqlite3.h>

#include "backupset/index/Schema.h"
#include "core/base/Sleep.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/ZoLog.h"

namespace kiv {

using namespace std::chrono_literals;

namespace {

Result<int64_t> pragma(Connection& db, std::string_view name) {
  auto row = TRY(db.query(fmt::format("PRAGMA {}", name)));
  if (TRY(row.next())) return row.integer(0);
  return fail(kBackupSetDBErrorDomain, -1, fmt::format("PRAGMA {} returned no value", name));
}

// Ends the running statement when it should stop.
std::jthread watchForStop(BackupSetDB& index, const std::function<bool()>& shouldStop) {
  if (!shouldStop) return {};
  // The thread refers to the caller's index and shouldStop, so both must outlive it. It goes on
  // after an interrupt, because one that comes before the statement has begun ends nothing.
  return threadIfAllowed([&](const std::stop_token& ended) {
    while (sleepUntil(ended, std::chrono::steady_clock::now() + 1s))
      if (shouldStop()) index.interrupt();
  });
}

}  // namespace

Result<int64_t> cacheSize(Connection& db) {
  return pragma(db, "cache_size");
}

Result<> setCacheSize(Connection& db, int64_t size) {
  TRY(db.execute(fmt::format("PRAGMA cache_size = {}", size)));
  return {};
}

Result<int64_t> dataVersion(Connection& db) {
  return pragma(db, "data_version");
}

Result<PageStatistics> pageStatistics(Connection& db) {
  PageStatistics statistics;
  statistics.pageSize = TRY(pragma(db, "page_size"));
  statistics.pageCount = TRY(pragma(db, "page_count"));
  statistics.freePageCount = TRY(pragma(db, "freelist_count"));
  statistics.autoVacuum = static_cast<int32_t>(TRY(pragma(db, "auto_vacuum")));
  return statistics;
}

Result<> incrementalVacuumInChunksOfPages(BackupSetDB& index, uint64_t pages, const std::function<bool()>& shouldStop) {
  auto before = TRY(index.inDatabase(pageStatistics));
  // Each chunk is a block of its own. With 2500 free pages and chunks of 1000, there are 1500, 500
  // and then 0 left, which makes three rounds.
  while (true) {
    if (shouldStop && shouldStop()) {
      LOG_INFO("incremental vacuum of {} stopped early", index.path());
      break;
    }
    const auto after = TRY(index.inDatabase([&](Connection& db) -> Result<PageStatistics> {
      TRY(db.execute(fmt::format("PRAGMA incremental_vacuum({})", pages)));
      return pageStatistics(db);
    }));
    // A file with another kind of auto-vacuum keeps its free pages.
    if (after.freePageCount == 0 || after.pageCount >= before.pageCount) break;
    before = after;
  }
  checkpointAndTruncateWAL(index);
  return {};
}

Result<> vacuumAndEnableIncrementalAutoVacuum(BackupSetDB& index, const std::function<bool()>& shouldStop) {
  TRY(index.inDatabase([&](Connection& db) -> Result<> {
    // This must come before VACUUM: a file without auto-vacuum changes its kind only when it is
    // rewritten.
    TRY(db.execute("PRAGMA auto_vacuum = INCREMENTAL"));
    // Joined before the block ends, so it can't interrupt a later statement.
    const std::jthread watch = watchForStop(index, shouldStop);
    TRY(db.execute("VACUUM"));
    return {};
  }));
  checkpointAndTruncateWAL(index);
  return {};
}

Result<> checkIntegrity(BackupSetDB& index, const std::function<bool()>& shouldStop) {
  return index.inDatabase([&](Connection& db) -> Result<> {
    const std::jthread watch = watchForStop(index, shouldStop);
    auto row = TRY(db.query("PRAGMA quick_check(1)"));
    // A stop leaves through TRY with SQLite's own error and isn't reported as damage.
    const std::string answer = TRY(row.next()) ? row.text(0) : "no answer";
    if (answer == "ok") return {};
    return fail(std::string(kSQLiteErrorDomain), SQLITE_CORRUPT,
                fmt::format("{} is damaged: {}", index.path(), answer));
  });
}

void checkpointAndTruncateWAL(BackupSetDB& index) {
  const auto done = index.inDatabase([](Connection& db) { return db.checkpoint(); });
  if (!done.has_value())
    LOG_WARN("error checkpointing {}: {}", index.path(), done.error());
  else if (!*done)
    LOG_INFO("WAL checkpoint of {} was busy; the WAL will be truncated later", index.path());
}

}  // namespace kiv
