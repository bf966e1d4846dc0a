#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "kivagent/activity/ActivityLogger.h"
#include "kivagent/activity/JobHost.h"

namespace kiv {

// What a restore and the jobs on whole backup sets have in common: a log, errors, a stop, and an activity that clients
// follow. Each job has one, and calls begin() and end() from its thread. All else may be called from any thread.
class ActivityJob final : public Stoppable {
 public:
  // Fills in what only the job itself knows: the message and the counts.
  using Describe = std::function<void(Activity&)>;

  // `activity` is as the agent has stored it. `errorDomain` is the domain of the error that a stop causes.
  ActivityJob(ActivityLogger::Job kind, Activity activity, std::string_view errorDomain, JobHost& host,
              Describe describe);

  // Begins the log. From now on the host hears of the job every three seconds.
  void begin(std::string_view name);
  void end();  // tells the host for the last time

  void requestStop(const std::string& reason);

  // Counts an error, and keeps it for clients that ask. The item says where it happened.
  void recordError(const Error& error, std::string_view logLine, ActivityError item = {});
  std::vector<Error> errors() const;

  Activity activity() const;  // as it is now
  ActivityLogger log;

 private:
  const Activity initial_;
  JobHost& host_;
  const Describe describe_;
  ActivityErrorRecorder errorRecorder_;

  mutable std::mutex mutex_;  // guards errors_, errorCount_, abortReason_ and finishedDate_
  std::vector<Error> errors_;
  uint64_t errorCount_ = 0;
  std::optional<std::string> abortReason_;
  std::optional<Date> finishedDate_;

  std::jthread reporter_;  // declared last, so that it ends first
};

}  // namespace kiv
