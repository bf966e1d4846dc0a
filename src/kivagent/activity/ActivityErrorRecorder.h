#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "model/ActivityError.h"

namespace kiv {

// Keeps the errors of activities, for clients to list. The agent's database implements this.
class ActivityErrorStore {
 public:
  virtual ~ActivityErrorStore() = default;
  // Stores all of them or none.
  virtual Result<> insertActivityErrors(const std::vector<ActivityError>& errors, const std::string& activityUUID) = 0;
};

// Gathers the errors of one job, and stores them a list at a time: a job can meet very many, and its workers must not
// wait for the database. Any thread.
class ActivityErrorRecorder final {
 public:
  ActivityErrorRecorder(ActivityErrorStore& store, std::string activityUUID)
      : store_(store), activityUUID_(std::move(activityUUID)) {}

  // The item says where it happened: paths, volume, backup folder. The rest is filled in here.
  void recordError(const Error& error, ActivityError item);

  // To be called every few seconds while the job runs.
  void storeRecorded();
  // Stores the rest at the end of the job, and with it one row for each folder in which the contents of cloud files
  // were missing.
  void finalizeAggregates();

 private:
  ActivityErrorStore& store_;
  const std::string activityUUID_;

  std::mutex mutex_;  // guards recorded_ and missingContents_
  std::vector<ActivityError> recorded_;
  std::map<std::optional<std::string>, ActivityError> missingContents_;  // by backup folder
};

}  // namespace kiv
