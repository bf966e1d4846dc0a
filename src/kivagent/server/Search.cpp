#include "kivagent/server/Search.h"

#include "kivagent/server/KivServer.h"

namespace kiv {

Result<> Search::start(const std::string& searchText) {
  auto plans = TRY(server_.plans.activeBackupPlans());
  if (plans.empty()) return failure("No active backup plans");
  replace(std::make_shared<SearchJob>(
      std::move(plans), searchText, [this](int64_t dbId) { return server_.locations.storageLocationWithDbId(dbId); },
      server_.storage));
  return {};
}

SearchJob::Results Search::popResults() {
  std::unique_lock lock(mutex_);
  const auto job = job_;
  lock.unlock();
  return job ? job->popResults() : SearchJob::Results{.searchIsComplete = false};
}

// The old job ends outside the lock, which may take a moment.
void Search::replace(std::shared_ptr<SearchJob> job) {
  std::unique_lock lock(mutex_);
  job_.swap(job);
  lock.unlock();
  job.reset();
}

}  // namespace kiv
