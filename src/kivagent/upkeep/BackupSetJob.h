#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "kivagent/activity/ActivityJob.h"
#include "kivagent/activity/BackupSetLocks.h"
#include "kivagent/activity/JobManager.h"
#include "kivagent/activity/RecordsInUse.h"
#include "storage/ItemFSRegistry.h"

namespace kiv {

struct BackupSetJobRequest {
  Activity activity;  // as the agent has stored it
  StorageLocation storageLocation;
  std::string backupSetUUID;
};

// What the agent lends to every job on a backup set.
struct BackupSetJobServices {
  const StorageServices& storage;
  BackupSetLocks& locks;
  RecordsInUse& recordsInUse;
  JobHost& host;
  // Premium storage keeps an account of each plan, apart from its files.
  std::function<Result<>(const StorageLocation&, const std::string& planUUID)> deletePlanFromService = {};
  // Called when nothing is left of a set, while no other job can use it.
  std::function<Result<>(int64_t storageLocationDbId, const std::string& backupSetUUID)> setWasDeleted = {};
};

// A job on a whole backup set. One that changes the set first waits until no other job is changing it.
class BackupSetJob : public ManagedJob {
 public:
  void run() final;
  void requestStop(const std::string& reason) final { job_.requestStop(reason); }
  std::vector<Error> errors() const { return job_.errors(); }

 protected:
  struct Kind {
    ActivityLogger::Job log;
    const char* errorDomain;
    bool changesSet = true;
    const char* name;                 // "Recovery"
    const char *doing, *preposition;  // "Recovering" a backup set "from" its location
    const char* done;                 // the last message: "Recovery complete"
    const char* beforeError = "";     // before an error in the log
    bool countsAreTotals = false;     // nobody knows beforehand how much there is
  };
  BackupSetJob(const Kind& kind, BackupSetJobRequest request, const BackupSetJobServices& services);

  virtual Result<> work(const StorageLocationFS& slfs) = 0;
  void errorOccurred(const Error& error);  // a stop is no error

  const Kind kind_;
  const BackupSetJobRequest request_;
  const BackupSetJobServices services_;
  std::atomic<uint64_t> bytes_ = 0, files_ = 0;
  ActivityJob job_;

 private:
  Result<> waitAndWork();

  std::atomic<const char*> message_ = "Initializing";
};

}  // namespace kiv
