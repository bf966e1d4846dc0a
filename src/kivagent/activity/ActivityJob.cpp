/*
 * Runs what jobs share: begin() starts a thread that stores queued errors and reports the activity
 * about every three seconds, and end() stops it before the final report. Meanwhile recordError()
 * and requestStop() change the state under mutex_. Each report is built afresh by activity() from
 * the initial activity, the log's paths, the guarded state and what describe_ fills in.
 */
#include "kivagent/activity/ActivityJob.h"

#include "core/base/Sleep.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/ZoLog.h"

namespace kiv {

constexpr std::chrono::seconds kReportInterval{3};
// Bounds the memory for errors(). The count goes on: after 1200 errors errorCount_ is 1200, while
// the list holds the first 1000.
constexpr size_t kMostErrors = 1000;

ActivityJob::ActivityJob(ActivityLogger::Job kind, Activity activity, std::string_view errorDomain, JobHost& host,
                         Describe describe)
    : Stoppable(errorDomain),
      log(kind, activity.backupSetUUID.value_or(""), activity.createdDate.value_or(now()), activity.uuid),
      initial_(std::move(activity)),
      host_(host),
      describe_(std::move(describe)),
      errorRecorder_(host, initial_.uuid) {}

void ActivityJob::begin(std::string_view name) {
  log.writeHeader(name);
  reporter_ = threadIfAllowed([this](const std::stop_token& end) {
    do {
      errorRecorder_.storeRecorded();
      host_.activityDidChange(activity());
    } while (sleepUntil(end, std::chrono::steady_clock::now() + kReportInterval));
  });
}

void ActivityJob::end() {
  reporter_ = {};  // waits for a report that is under way, so that none comes after the last
  {
    const std::lock_guard lock(mutex_);
    // Set before the last report, so that this report carries the date.
    finishedDate_ = now();
  }
  errorRecorder_.finalizeAggregates();
  host_.activityDidChange(activity());
}

void ActivityJob::requestStop(const std::string& reason) {
  {
    const std::lock_guard lock(mutex_);
    // The first reason stays, whatever later requests say.
    if (!abortReason_) abortReason_ = reason;
  }
  Stoppable::requestStop();
}

void ActivityJob::recordError(const Error& error, std::string_view logLine, ActivityError item) {
  log.writeLine(logLine);
  errorRecorder_.recordError(error, std::move(item));
  const std::lock_guard lock(mutex_);
  ++errorCount_;
  if (errors_.size() < kMostErrors) errors_.push_back(error);
}

std::vector<Error> ActivityJob::errors() const {
  const std::lock_guard lock(mutex_);
  return errors_;
}

Activity ActivityJob::activity() const {
  Activity activity = initial_;
  activity.updatedDate = now();
  activity.activityLogPath = log.localLogPath();
  activity.remoteActivityLogDir = log.remoteLogDir();
  {
    const std::lock_guard lock(mutex_);
    activity.errorCount = errorCount_;
    activity.aborted = abortReason_.has_value();
    activity.abortReason = abortReason_;
    activity.finishedDate = finishedDate_;
  }
  // Called after mutex_ is released, so that describe_ may use methods that lock it, such as
  // errors().
  describe_(activity);
  return activity;
}

}  // namespace kiv
