/*
 * Runs the jobs that cache pack indexes, and lets waiting readers and asking clients share them. A
 * caller locks mutex_, looks for an unfinished job of the pack set and begins one if there is
 * none. Waiting is then done without the lock, on a shared pointer of the caller's own, so the job
 * outlives the removal of its entry. Entries of finished jobs go at the next search, unless a
 * client has shown interest; those stay until status() has reported their end.
 */
#include "backupset/earlier/Kiv5CacheJobManager.h"

#include <algorithm>

#include "backupset/earlier/Kiv5Repo.h"
#include "core/base/ThreadIfAllowed.h"

namespace kiv {

using namespace std::chrono_literals;

// Asks all jobs to stop before the list is destroyed. Each entry's jthread joins when it is
// destroyed, so without this the first join would wait for a job that nobody has told to end.
Kiv5CacheJobManager::~Kiv5CacheJobManager() {
  for (const auto& [job, thread, isKnownToClients] : jobs_) job->requestStop();
}

void Kiv5CacheJobManager::forgetEndedJobs() {
  // Erasing an entry joins its thread. For a job that still runs, that would block with mutex_
  // held.
  std::erase_if(jobs_, [](const Job& each) { return !each.isKnownToClients && each.job->status().finished; });
}

// The pointer is good only while mutex_ stays locked, since any later search by another thread may
// erase the entry. A finished job that is kept for clients doesn't count, so a new one can begin
// beside it.
Kiv5CacheJobManager::Job* Kiv5CacheJobManager::runningJob(const PackSetId& id) {
  forgetEndedJobs();
  const auto found = std::ranges::find_if(
      jobs_, [&](const Job& each) { return each.job->id() == id && !each.job->status().finished; });
  return found == jobs_.end() ? nullptr : &*found;
}

Kiv5CacheJobManager::Job& Kiv5CacheJobManager::beginJob(const StorageLocation& location, const PackSetId& id,
                                                        Kiv5CacheJob::OpenKeySet openKeySet, bool anew) {
  const auto job = std::make_shared<Kiv5CacheJob>(id, location, services_, std::move(openKeySet), opDelegate_, anew);
  auto thread = threadIfAllowed([job] { job->run(); });
  // Where no thread could be had, the job runs here, and the caller gets it back after its run.
  if (!thread.joinable()) job->run();
  return jobs_.emplace_back(job, std::move(thread));
}

Result<Kiv5CacheJobManager::Outcome> Kiv5CacheJobManager::cacheIndexes(const StorageLocation& location,
                                                                       const Kiv5Bucket& bucket,
                                                                       const Kiv5CacheJob::OpenKeySet& openKeySet,
                                                                       OpDelegate* opDelegate,
                                                                       const DidProcess& didProcess, bool anew) {
  Outcome all;
  for (const PackSetId& id : Kiv5Repo::packSets(bucket, location.dbId.value_or(0))) {
    // Each job counts from zero, so the packs of the sets already done are added: 300 in the first
    // set and 20 so far in the second are reported as 320.
    const auto didProcessHere = [&](uint64_t processed) {
      if (didProcess) didProcess(all.processed + processed);
    };
    const Outcome outcome = TRY(cacheIndex(location, id, openKeySet, opDelegate, didProcessHere, anew));
    all.processed += outcome.processed;
    all.packErrors.insert(all.packErrors.end(), outcome.packErrors.begin(), outcome.packErrors.end());
  }
  return all;
}

Result<Kiv5CacheJobManager::Outcome> Kiv5CacheJobManager::cacheIndex(const StorageLocation& location,
                                                                     const PackSetId& id,
                                                                     const Kiv5CacheJob::OpenKeySet& openKeySet,
                                                                     OpDelegate* opDelegate,
                                                                     const DidProcess& didProcess, bool anew) {
  std::shared_ptr<Kiv5CacheJob> job;
  bool isOwn = false;
  // A job that somebody else began may have been stopped, or have had the wrong password. Then another one is begun.
  while (!job || job->stopRequested() || (!isOwn && (anew || job->failure() || !job->packErrors().empty()))) {
    // Comes first in each round because a stopped job is replaced even if this caller began it.
    // Without the check, a caller who wants to end could begin yet another job.
    TRY(shouldContinue(opDelegate));
    {
      // One lock spans the search and the beginning. Otherwise two callers could both find nothing
      // and begin two jobs for the same pack set.
      const std::lock_guard lock(mutex_);
      const Job* const running = runningJob(id);
      isOwn = !running;
      job = (running ? *running : beginJob(location, id, openKeySet, anew)).job;
    }
    // The interval sets how soon the caller's delegate is heard and how often progress is
    // reported. Leaving early doesn't stop the job, which others may be waiting for.
    while (!job->waitForEnd(200ms)) {
      TRY(shouldContinue(opDelegate));
      if (didProcess) didProcess(job->status().processed);
    }
  }
  if (job->failure()) return fail(*job->failure());
  return Outcome{job->status().processed, job->packErrors()};
}

// --- What clients ask for ---

Result<> Kiv5CacheJobManager::startJob(const StorageLocation& location, const PackSetId& id,
                                       Kiv5CacheJob::OpenKeySet openKeySet) {
  const std::lock_guard lock(mutex_);
  Job* const running = runningJob(id);
  (running ? *running : beginJob(location, id, std::move(openKeySet))).isKnownToClients = true;
  if (running) return fail(errorDomain, -1, "a matching job already exists");
  return {};
}

Result<Json> Kiv5CacheJobManager::status(const PackSetId& id) {
  const std::lock_guard lock(mutex_);
  forgetEndedJobs();
  // A finished job of exactly this id goes first, as a newer one may already run beside it and its
  // end has yet to be reported. Failing that, the oldest entry that differs at most in storage
  // type will do.
  auto found =
      std::ranges::find_if(jobs_, [&](const Job& each) { return each.job->id() == id && each.job->status().finished; });
  if (found == jobs_.end())
    found = std::ranges::find_if(jobs_, [&](const Job& each) { return each.job->id().isSameExceptStorageType(id); });
  if (found == jobs_.end()) return fail(errorDomain, code::kNotFound, "caching job not found");
  found->isKnownToClients = true;
  // Must be read before the JSON is made. If the job ends in between, the client sees it once
  // more; in the other order, the entry could be erased after a status that still said unfinished.
  const bool hasEnded = found->job->status().finished;
  auto status = found->job->statusJSON();
  if (hasEnded) jobs_.erase(found);
  return status;
}

void Kiv5CacheJobManager::cancelJob(const PackSetId& id) {
  std::unique_lock lock(mutex_);
  Job* const running = runningJob(id);
  if (!running) return;
  running->isKnownToClients = true;
  const auto job = running->job;
  // From here on only the copied `job` may be used, since other threads can change jobs_ during
  // the wait.
  lock.unlock();
  job->requestStop();
  while (!job->waitForEnd(1s)) {
  }
}

}  // namespace kiv
