#include "kivagent/server/Search.h"

#include "kivagent/server/KivServer.h"

namespace kiv {

constexpr size_t kMostSearches = 4;

Result<> Search::start(const std::string& clientUUID, const std::string& searchText) {
  auto plans = TRY(server_.plans.activeBackupPlans());
  if (plans.empty()) return failure("No active backup plans");
  replace(clientUUID,
          std::make_shared<SearchJob>(
              std::move(plans), searchText,
              [this](int64_t dbId) { return server_.locations.storageLocationWithDbId(dbId); }, server_.storage));
  return {};
}

SearchJob::Results Search::popResults(const std::string& clientUUID) {
  std::shared_ptr<SearchJob> job;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [client, each] : jobs_)
      if (client == clientUUID) job = each;
  }
  return job ? job->popResults() : SearchJob::Results{.searchIsComplete = false};
}

void Search::replace(const std::string& clientUUID, std::shared_ptr<SearchJob> job) {
  std::deque<std::pair<std::string, std::shared_ptr<SearchJob>>> old;  // they end outside the lock: it takes a moment
  const std::lock_guard lock(mutex_);
  old.swap(jobs_);
  for (auto& each : old)
    if (each.first != clientUUID) jobs_.push_back(std::move(each));
  if (!job) return;
  jobs_.emplace_back(clientUUID, std::move(job));
  if (jobs_.size() <= kMostSearches) return;
  old.push_back(std::move(jobs_.front()));
  jobs_.pop_front();
}

}  // namespace kiv
