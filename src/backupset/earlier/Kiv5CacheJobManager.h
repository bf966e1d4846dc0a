#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "backupset/earlier/Kiv5Bucket.h"
#include "backupset/earlier/Kiv5CacheJob.h"

namespace kiv {

// Keeps this computer's copies of pack indexes up to date, with one job at a time for each pack set. The agent has one
// manager, and any thread may use it.
class Kiv5CacheJobManager final {
 public:
  static constexpr std::string_view errorDomain = "Kiv5CacheJobManagerErrorDomain";

  // Both must outlive the manager. The delegate can end all jobs.
  Kiv5CacheJobManager(const StorageServices& services, OpDelegate& opDelegate)
      : services_(services), opDelegate_(opDelegate) {}
  ~Kiv5CacheJobManager();  // ends all jobs

  // Call before reading a bucket: waits until all indexes that the bucket needs are here. Joins jobs that run, and
  // begins those that don't. The delegate ends only the waiting of this caller. When an object was not found, call once
  // more with `anew` before it counts as lost: copies from another day or program may lack it.
  struct Outcome {
    uint64_t processed = 0;         // packs
    std::vector<Error> packErrors;  // of packs whose objects stay unknown: missing objects may be in these packs
  };
  using DidProcess = std::function<void(uint64_t processed)>;
  Result<Outcome> cacheIndexes(const StorageLocation& location, const Kiv5Bucket& bucket,
                               const Kiv5CacheJob::OpenKeySet& openKeySet, OpDelegate* opDelegate,
                               const DidProcess& didProcess = {}, bool anew = false);
  // The same for one pack set.
  Result<Outcome> cacheIndex(const StorageLocation& location, const PackSetId& id,
                             const Kiv5CacheJob::OpenKeySet& openKeySet, OpDelegate* opDelegate,
                             const DidProcess& didProcess = {}, bool anew = false);

  // --- What clients ask for ---

  // Fails while there is a job for the pack set.
  Result<> startJob(const StorageLocation& location, const PackSetId& id, Kiv5CacheJob::OpenKeySet openKeySet);
  // {"message", "processed", "total", "finished"}. A job that has ended is reported only once.
  Result<Json> status(const PackSetId& id);
  // Returns when the job has ended, if there is one.
  void cancelJob(const PackSetId& id);

 private:
  struct Job {
    std::shared_ptr<Kiv5CacheJob> job;
    std::jthread thread;
    bool isKnownToClients = false;  // clients will ask how it ended
  };

  // These three are called with mutex_ locked.
  void forgetEndedJobs();                // except those that clients will ask for
  Job* runningJob(const PackSetId& id);  // null when there is none
  Job& beginJob(const StorageLocation& location, const PackSetId& id, Kiv5CacheJob::OpenKeySet openKeySet,
                bool anew = false);

  const StorageServices& services_;
  OpDelegate& opDelegate_;
  std::mutex mutex_;     // guards jobs_; not held while waiting for a job
  std::list<Job> jobs_;  // in the order in which they began
};

}  // namespace kiv
