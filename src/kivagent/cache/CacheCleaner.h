#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Json.h"
#include "kivagent/cache/CacheFiles.h"
#include "kivagent/cache/CacheHost.h"

namespace kiv {

// Deletes from the local cache what the next backups won't read. All of it can be downloaded again, so others may use
// the cache meanwhile. One thread; a stop ends any of its work at once, and the next start of the agent finishes it.
class CacheCleaner final {
 public:
  CacheCleaner(CacheHost& host, std::stop_token stop) : host_(host), stop_(std::move(stop)) {}

  // Packs of file contents always go; tree packs when the next backup doesn't need them and nobody has used them for
  // two days, or all at once when no active plan writes the set.
  void run(const CachedBackupSet& set);
  // Deletes tree packs that the index of an active plan's set doesn't know.
  void removeOrphanedTreepacks(const CachedBackupSet& set);

  void removeCachesForInactiveStorageLocations();
  // Deletes directories that were renamed to be deleted, and were still there when the agent ended.
  void removeRenamedDirs();

  // "lasts/cacheCleanup.json": what the last run did for each set, by its key. Any thread.
  static Json lastRunsByKey();

 private:
  bool backupSetIsActive(const CachedBackupSet& set);
  void removeUnneededTreepacks(const CachedBackupSet& set, Json& record);
  void removeDir(const std::string& path, std::string_view description);
  static void recordRun(const CachedBackupSet& set, Json record);

  CacheHost& host_;
  const std::stop_token stop_;
};

}  // namespace kiv
