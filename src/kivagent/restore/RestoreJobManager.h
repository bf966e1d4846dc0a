#pragma once

#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "kivagent/restore/RestoreJob.h"

namespace kiv {

// The restores that are running, each on a thread of its own. The agent has one of these; it ends when all of them have
// ended. Any thread but theirs.
class RestoreJobManager final {
 public:
  ~RestoreJobManager() { stopAllJobs(); }

  void startRestoreJob(const std::string& activityUUID, std::unique_ptr<IRestoreJob> job);
  // The job is forgotten at once. It still ends what it has in hand, and reports its end.
  void cancelRestoreJob(const std::string& activityUUID);
  void stopAllJobs();

  std::vector<Error> errorsForRestoreJob(const std::string& activityUUID) const;  // none once it has ended
  bool containsUnfinishedJobs() const;

 private:
  struct Running {
    std::string activityUUID;          // empty once it is forgotten
    std::unique_ptr<IRestoreJob> job;  // null when it has ended
    std::jthread thread;
  };

  mutable std::mutex mutex_;    // guards the list
  std::list<Running> running_;  // goes first: the threads use the lock
};

}  // namespace kiv
