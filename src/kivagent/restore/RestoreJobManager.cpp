#include "kivagent/restore/RestoreJobManager.h"

#include <algorithm>

namespace kiv {

void RestoreJobManager::startRestoreJob(const std::string& activityUUID, std::unique_ptr<IRestoreJob> job) {
  const std::lock_guard lock(mutex_);
  running_.remove_if([](const Running& running) { return !running.job; });  // the thread of such a one is at its end
  Running& running = running_.emplace_back(activityUUID, std::move(job));
  running.thread = std::jthread([this, &running, job = running.job.get()] {
    job->run();
    std::unique_lock lock(mutex_);
    const auto ended = std::move(running.job);
    lock.unlock();
  });
}

void RestoreJobManager::cancelRestoreJob(const std::string& activityUUID) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(running_, activityUUID, &Running::activityUUID);
  if (found == running_.end()) return;
  if (found->job) found->job->requestStop();
  found->activityUUID.clear();
}

void RestoreJobManager::stopAllJobs() {
  const std::lock_guard lock(mutex_);
  for (const Running& running : running_)
    if (running.job) running.job->requestStop();
}

std::vector<Error> RestoreJobManager::errorsForRestoreJob(const std::string& activityUUID) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(running_, activityUUID, &Running::activityUUID);
  return found == running_.end() || !found->job ? std::vector<Error>() : found->job->errors();
}

bool RestoreJobManager::containsUnfinishedJobs() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(running_,
                             [](const Running& running) { return running.job && !running.activityUUID.empty(); });
}

}  // namespace kiv
