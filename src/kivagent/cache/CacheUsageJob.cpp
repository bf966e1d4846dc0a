/*
 * Makes one report on a thread that starts with the object, and publishes the outcome under the
 * mutex. Send requests take the same mutex: one that finds the state "running" leaves its address
 * to the thread, and a later one sends the finished report itself. Neither side holds the mutex
 * while it sends, so clients can read the status meanwhile.
 */
#include "kivagent/cache/CacheUsageJob.h"

#include "core/base/ZoLog.h"
#include "kivagent/cache/CacheUsageReport.h"

namespace kiv {

CacheUsageJob::CacheUsageJob(CacheHost& agent, const PlanLastsStore& lasts, CacheUsageJobHost& host)
    : agent_(agent), lasts_(lasts), host_(host), thread_([this](const std::stop_token& stop) { run(stop); }) {}

bool CacheUsageJob::isRunning() const {
  const std::lock_guard lock(mutex_);
  return !ended_;
}

Json CacheUsageJob::statusJSON() const {
  const std::lock_guard lock(mutex_);
  Json status = {{"state", state_}, {"progress", progress_}};
  json::setIfPresent(status, "report", report_);
  json::setIfPresent(status, "error", errorMessage_);
  return status;
}

Result<Json> CacheUsageJob::sendToSupportWithEmailAddress(const std::optional<std::string>& emailAddress) {
  std::unique_lock lock(mutex_);
  if (state_ == "running") {
    // There is room for one queued send, so a later request replaces the address of an earlier
    // one.
    pendingSendEmailAddress_ = emailAddress.value_or("");
    LOG_INFO("cache usage report will be sent to support when it finishes");
    return Json{{"result", "queued"}};
  }
  if (!report_) return fail(errorDomain, -1, fmt::format("There are no cache statistics to send ({})", state_));
  // The copy lets the send go on without the lock.
  const Json report = *report_;
  lock.unlock();
  TRY(host_.sendCacheUsageReport(report, emailAddress));
  LOG_INFO("sent cache usage report to support");
  return Json{{"result", "sent"}};
}

void CacheUsageJob::run(const std::stop_token& stop) {
  LOG_INFO("cache usage report started");
  const auto report = generateReport(stop);
  // A stop that comes after the report is complete changes nothing. An error after a stop counts
  // as cancelled, whatever its cause.
  const bool cancelled = !report && stop.stop_requested();
  if (report)
    LOG_INFO("cache usage report finished in {}s: total {} bytes, treepacks {} bytes",
             json::number(*report, "durationSeconds").value_or(0),
             json::unsignedInteger(*report, "totalBytes").value_or(0),
             json::unsignedInteger((*report)["categories"], "treepacks").value_or(0));
  else if (cancelled)
    LOG_INFO("cache usage report cancelled");
  else
    LOG_ERROR("cache usage report failed: {}", report.error());

  std::unique_lock lock(mutex_);
  state_ = report ? "done" : cancelled ? "cancelled" : "failed";
  if (report) {
    progress_.clear();
    report_ = *report;
  } else if (!cancelled) {
    errorMessage_ = report.error().description();
  }
  if (pendingSendEmailAddress_) {
    // The state is no longer "running", so no request writes the address any more and it can be
    // read without the lock.
    lock.unlock();
    if (cancelled)
      LOG_INFO("cache usage report was cancelled; not sending it to support");
    else
      sendQueuedReport(report, *pendingSendEmailAddress_);
    lock.lock();
  }
  // Set after the queued send, so that isRunning() stays true until that is over.
  ended_ = true;
}

Result<Json> CacheUsageJob::generateReport(const std::stop_token& stop) {
  auto plans = TRY(agent_.allBackupPlans());
  auto locations = TRY(agent_.allStorageLocations());
  // Called on the job's thread while the report is made, so generateReport() must not be called
  // with the mutex held.
  const auto progressDidChange = [this](std::string text) {
    const std::lock_guard lock(mutex_);
    progress_ = std::move(text);
  };
  return CacheUsageReport(std::move(plans), std::move(locations), lasts_, stop, progressDidChange).generate();
}

// A report that failed is treated like a send that failed, so clients hear of it either way.
void CacheUsageJob::sendQueuedReport(const Result<Json>& report, const std::string& emailAddress) {
  const Result<> sent = report ? host_.sendCacheUsageReport(*report, emailAddress) : fail(report.error());
  if (sent) {
    LOG_INFO("sent queued cache usage report to support");
    return;
  }
  LOG_ERROR("failed to send queued cache usage report to support: {}", sent.error());
  host_.cacheUsageReportSendDidFail(sent.error().description());
}

}  // namespace kiv
