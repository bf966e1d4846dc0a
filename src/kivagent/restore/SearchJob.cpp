#include "kivagent/restore/SearchJob.h"

#include <algorithm>

#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"

namespace kiv {

// A text of one letter finds nearly everything that was ever backed up, and the client may be gone.
constexpr size_t kMostWaitingResults = 200'000;
// Each result is sent with its whole backup record.
constexpr std::ptrdiff_t kMostPoppedResults = 1000;

SearchJob::SearchJob(std::vector<BackupPlan> activeBackupPlans, std::string searchText,
                     StorageLocationWithDbId storageLocationWithDbId, const StorageServices& services)
    : Stoppable(errorDomain),
      plans_(std::move(activeBackupPlans)),
      searchText_(std::move(searchText)),
      storageLocationWithDbId_(std::move(storageLocationWithDbId)),
      services_(services),
      unfinishedPlans_(plans_.size()) {
  for (const BackupPlan& plan : plans_) {
    threads_.emplace_back([this, &plan] {
      auto searched = withinMemory([&] { return searchBackupPlan(plan); });
      // After a stop, the error tells of the stop, not of what the stop has interrupted.
      if (!searched && stopRequested()) searched = opShouldContinue();
      if (!searched) LOG_ERROR("search error: {}", searched.error());
      const std::lock_guard lock(mutex_);
      if (!searched) results_.push_back({.error = searched.error()});
      --unfinishedPlans_;
    });
  }
}

SearchJob::Results SearchJob::popResults() {
  const std::lock_guard lock(mutex_);
  const auto begin = results_.begin(), end = begin + std::min(std::ssize(results_), kMostPoppedResults);
  Results popped{{std::move_iterator(begin), std::move_iterator(end)}};
  results_.erase(begin, end);
  popped.searchIsComplete = unfinishedPlans_ == 0 && results_.empty();
  return popped;
}

Result<> SearchJob::backupSetDBSearchResultFound(SearchResult result) {
  TRY(opShouldContinue());
  const std::lock_guard lock(mutex_);
  if (results_.size() >= kMostWaitingResults)
    return fail(errorDomain, -1, "Too many files were found; search for a longer text");
  results_.push_back(std::move(result));
  return {};
}

Result<> SearchJob::searchBackupPlan(const BackupPlan& plan) {
  StorageLocation location = TRY(storageLocationWithDbId_(plan.storageLocationDbId.value_or(0)));
  const int64_t locationDbId = location.dbId.value_or(0);
  const std::string cacheDir = CachedFile::cacheDirForStorageLocationDbId(locationDbId, plan.planUUID);
  const auto unknown = [&]() -> Result<> {
    if (!plan.lastBackedUp) return {};
    return fail(errorDomain, -1,
                fmt::format("The backups of {} can be searched after its next run, which builds their index anew",
                            plan.name.value_or(plan.planUUID)));
  };
  if (!BackupSetDB::exists(cacheDir)) return unknown();
  const auto index = TRY(BackupSetDB::open(cacheDir, location.providerType));
  if (!TRY(index->isInitialized())) return unknown();

  const auto slfs = TRY(StorageLocationFS::open(location, services_, this));
  std::unique_ptr<Decryptor> decryptor;
  if (plan.isEncrypted)
    std::tie(std::ignore, decryptor) =
        TRY(cryptorsFor(openPlanKeySet(slfs, plan.planUUID, plan.planDbId, services_.secrets, this)));
  const BackupRecordReader reader(slfs, plan.planUUID, decryptor.get());
  const auto readRecord = [&](const std::string& path) { return reader.backupRecordWithRelativePath(path, this); };
  const std::stop_callback interrupt(stopToken(), [&] { index->interrupt(); });
  TRY(opShouldContinue());
  return searchFor(*index, searchText_, readRecord, locationDbId, *this);
}

}  // namespace kiv
