#include "kivagent/activity/JobManager.h"

#include <algorithm>

#include "core/base/ThreadIfAllowed.h"

namespace kiv {

Result<> JobManager::startJob(const std::string& activityUUID, std::unique_ptr<ManagedJob> job) {
  std::unique_lock lock(mutex_);
  running_.remove_if([](const Running& running) { return !running.job; });  // these have ended; their threads soon do
  Result<> checked;
  for (const Running& running : running_)
    if (checked && !running.activityUUID.empty()) checked = job->checkDiffersFrom(*running.job);
  if (!checked) job->requestStop(checked.error().description());

  Running& running = running_.emplace_back(checked ? activityUUID : "", std::move(job));
  running.thread = threadIfAllowed([this, &running, job = running.job.get()] {
    job->run();
    std::unique_lock lock(mutex_);
    const auto ended = std::move(running.job);
    lock.unlock();
  });
  if (running.thread.joinable()) return checked;
  const auto refused = std::move(running.job);
  running_.pop_back();
  lock.unlock();
  const std::string reason = "The system allows no more threads now";
  refused->requestStop(reason);
  refused->run();
  return fail("JobManagerErrorDomain", -1, reason);
}

void JobManager::cancelJob(const std::string& activityUUID, const std::string& reason) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(running_, activityUUID, &Running::activityUUID);
  if (found == running_.end()) return;
  if (found->job) found->job->requestStop(reason);
  found->activityUUID.clear();
}

void JobManager::stopAllJobs(const std::string& reason) {
  const std::lock_guard lock(mutex_);
  for (const Running& running : running_)
    if (running.job) running.job->requestStop(reason);
}

bool JobManager::containsUnfinishedJobs() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(running_,
                             [](const Running& running) { return running.job && !running.activityUUID.empty(); });
}

}  // namespace kiv
