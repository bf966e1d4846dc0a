/*
 * Cleans the caches of backup sets on one thread that sleeps until the earliest due date, takes
 * one due set and cleans it. Callers only write due dates into a map, from which the thread takes
 * them. A clean-up runs without the mutex, so callers can schedule meanwhile. A stop ends the
 * sleeps, and the cleaner is given the same token.
 */
#include "kivagent/cache/CacheCleanupJob.h"

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"

namespace kiv {

CacheCleanupJob::CacheCleanupJob(CacheHost& host, std::chrono::nanoseconds quietPeriod,
                                 std::chrono::nanoseconds orphanSweepDelay)
    : host_(host),
      quietPeriod_(quietPeriod),
      orphanSweepDelay_(orphanSweepDelay),
      thread_([this](const std::stop_token& stop) { work(stop); }) {}

void CacheCleanupJob::scheduleForStorageLocationDbId(int64_t storageLocationDbId, const std::string& backupSetUUID) {
  const std::lock_guard lock(mutex_);
  due_[{storageLocationDbId, backupSetUUID}] = now() + quietPeriod_;
}

void CacheCleanupJob::scheduleAfterBackupForStorageLocationDbId(int64_t storageLocationDbId,
                                                                const std::string& backupSetUUID) {
  const std::lock_guard lock(mutex_);
  // Keeps a date that is already there. With eight hours, backups at 0:00 and 1:00 leave it at
  // 8:00, while a download at 1:00 moves it to 9:00.
  due_.try_emplace({storageLocationDbId, backupSetUUID}, now() + quietPeriod_);
}

void CacheCleanupJob::work(const std::stop_token& stop) {
  CacheCleaner cleaner(host_, stop);
  cleaner.removeCachesForInactiveStorageLocations();
  cleaner.removeRenamedDirs();
  // Due dates live in memory only, so after a start each cached set gets a new one.
  for (const auto& set : cachedBackupSets()) scheduleForStorageLocationDbId(set.storageLocationDbId, set.backupSetUUID);

  if (!sleepUntil(stop, now() + orphanSweepDelay_)) return;
  LOG_DEBUG("orphaned treepack sweep: running");
  for (const auto& set : cachedBackupSets()) cleaner.removeOrphanedTreepacks(set);

  while (sleepUntil(stop, nextDue()))
    if (const auto set = takeDue(host_.restoresUnfinished())) cleaner.run(*set);
}

// Nothing that is still to be scheduled can be due earlier, so nobody needs to wake the thread.
Date CacheCleanupJob::nextDue() {
  Date next = now() + quietPeriod_;
  const std::lock_guard lock(mutex_);
  for (const auto& [set, date] : due_) next = std::min(next, date);
  return next;
}

std::optional<CachedBackupSet> CacheCleanupJob::takeDue(bool postpone) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find_if(due_, [](const auto& entry) { return entry.second <= now(); });
  if (found == due_.end()) return {};
  // Taken out before the clean-up, so that a download during it makes a new entry.
  if (!postpone) return due_.extract(found).key();
  LOG_DEBUG("cache cleanup for {} put off: restore in progress", found->first.key());
  found->second = now() + quietPeriod_;
  return {};
}

}  // namespace kiv
