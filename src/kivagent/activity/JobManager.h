#pragma once

#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "core/base/Result.h"

namespace kiv {

// A job that clients follow as an activity. Its manager owns it, and runs it on a thread of its own.
class ManagedJob {
 public:
  virtual ~ManagedJob() = default;
  virtual void run() = 0;
  virtual void requestStop(const std::string& reason) = 0;  // from any thread, even before run()
  // Fails when the other job, which runs already, does the same as this one.
  virtual Result<> checkDiffersFrom(const ManagedJob& /*other*/) const { return {}; }
};

// Jobs that are running. The agent has one of these for restores, and one for all work on whole backup sets; it ends
// when all of them have ended. To be used by any thread but those of its jobs.
class JobManager final {
 public:
  ~JobManager() { stopAllJobs("The agent has ended"); }

  // A job that is refused, because another does the same, still reports its end.
  Result<> startJob(const std::string& activityUUID, std::unique_ptr<ManagedJob> job);
  // The job is forgotten at once. It still ends what it has in hand, and reports its end.
  void cancelJob(const std::string& activityUUID, const std::string& reason = "User requested abort");
  void stopAllJobs(const std::string& reason);

  bool containsUnfinishedJobs() const;

 private:
  struct Running {
    std::string activityUUID;         // empty once it is forgotten
    std::unique_ptr<ManagedJob> job;  // null when it has ended
    std::jthread thread;
  };

  mutable std::mutex mutex_;    // guards the list
  std::list<Running> running_;  // declared last, so that its threads end while the mutex is there
};

}  // namespace kiv
