#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "backupset/index/Search.h"
#include "model/BackupPlan.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

// Looks for files and directories by name in the backup sets of several plans, all at once. Only their local indexes
// are searched, so a plan whose index is lost or being built gives an error. The search starts in the constructor, and
// the destructor waits for its threads. Any thread.
class SearchJob final : private BackupSetDBSearchDelegate, private Stoppable {
 public:
  static constexpr std::string_view errorDomain = "SearchJobErrorDomain";
  using StorageLocationWithDbId = std::function<Result<StorageLocation>(int64_t)>;

  SearchJob(std::vector<BackupPlan> activeBackupPlans, std::string searchText,
            StorageLocationWithDbId storageLocationWithDbId, const StorageServices& services);
  ~SearchJob() override { cancel(); }

  struct Results {
    std::vector<SearchResult> results;  // the next ones, a thousand at most. Each failed plan gives one with its error
    bool searchIsComplete = false;      // there will be no more
  };
  Results popResults();
  void cancel() { requestStop(); }  // without waiting for the end

 private:
  Result<> backupSetDBSearchResultFound(SearchResult result) override;
  Result<> searchBackupPlan(const BackupPlan& plan);

  const std::vector<BackupPlan> plans_;
  const std::string searchText_;
  const StorageLocationWithDbId storageLocationWithDbId_;
  const StorageServices services_;

  std::mutex mutex_;  // guards results_ and unfinishedPlans_
  std::deque<SearchResult> results_;
  size_t unfinishedPlans_;

  std::vector<std::jthread> threads_;  // last: they use all the others
};

}  // namespace kiv
