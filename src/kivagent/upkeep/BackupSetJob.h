#pragma once

#include <atomic>
#include <string>

#include "kivagent/activity/ActivityJob.h"
#include "kivagent/activity/BackupSetLocks.h"
#include "kivagent/activity/RecordsInUse.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

struct BackupSetJobRequest {
  Activity activity;  // as the agent has stored it
  StorageLocation storageLocation;
  std::string backupSetUUID;
};

// What the agent lends to every such job.
struct BackupSetJobServices {
  const StorageServices& storage;
  BackupSetLocks& locks;
  const RecordsInUse& recordsInUse;
  JobHost& host;
};

// A job on a whole backup set, which it has for itself: it waits until no other job changes the set. Whoever owns it
// runs it on a thread of its own, and keeps it until that has ended.
class BackupSetJob {
 public:
  virtual ~BackupSetJob() = default;
  void run();
  void requestStop() { job_.requestStop(); }  // any thread
  std::vector<Error> errors() const { return job_.errors(); }

 protected:
  struct Words {
    const char *name, *lowercaseName, *doing, *done;  // "Recovery", "recovery", "Recovering", "Recovery complete"
  };
  BackupSetJob(const Words& words, std::string_view errorDomain, BackupSetJobRequest request,
               const BackupSetJobServices& services);

  virtual Result<> work(const StorageLocationFS& slfs) = 0;
  void errorOccurred(const Error& error);  // a stop is none

  const BackupSetJobRequest request_;
  std::atomic<uint64_t> bytes_ = 0, files_ = 0;
  ActivityJob job_;

 private:
  Result<> workWithLease();

  const Words words_;
  const std::string errorDomain_;
  const BackupSetJobServices services_;
  std::atomic<const char*> message_ = "Initializing";
};

}  // namespace kiv
