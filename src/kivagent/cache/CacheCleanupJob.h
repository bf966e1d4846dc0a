#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "kivagent/cache/CacheCleaner.h"

namespace kiv {

// Keeps the local cache from growing without bound: cleans the cache of each backup set up once nobody has added to it
// for eight hours, and at the start what removed storage locations left. The agent has one job, which any thread may
// call. The job works on a thread of its own, which its destructor ends at once.
class CacheCleanupJob final {
 public:
  CacheCleanupJob(CacheHost& host, std::chrono::nanoseconds quietPeriod = std::chrono::hours(8),
                  std::chrono::nanoseconds orphanSweepDelay = std::chrono::minutes(5));

  // To be called when a pack was downloaded into the cache. Puts the set's clean-up off.
  void scheduleForStorageLocationDbId(int64_t storageLocationDbId, const std::string& backupSetUUID);
  // To be called after a backup. Doesn't put a clean-up off, or frequent backups would do so for ever.
  void scheduleAfterBackupForStorageLocationDbId(int64_t storageLocationDbId, const std::string& backupSetUUID);

 private:
  void work(const std::stop_token& stop);
  Date nextDue();
  std::optional<CachedBackupSet> takeDue(bool postpone);

  CacheHost& host_;
  const std::chrono::nanoseconds quietPeriod_, orphanSweepDelay_;

  std::mutex mutex_;  // guards due_
  std::map<CachedBackupSet, Date> due_;

  std::jthread thread_;  // declared last, so that it ends first
};

}  // namespace kiv
