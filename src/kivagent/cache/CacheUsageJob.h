#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "core/base/Json.h"
#include "kivagent/cache/CacheHost.h"
#include "kivagent/settings/PlanLasts.h"

namespace kiv {

// Sends the job's reports. Any thread may call it. When the agent ends, it breaks off what it is sending.
class CacheUsageJobHost {
 public:
  virtual ~CacheUsageJobHost() = default;
  // Sends a report to the maker's support.
  virtual Result<> sendCacheUsageReport(const Json& report, const std::optional<std::string>& emailAddress) = 0;
  // Tells clients that a queued report was not sent. The request that queued it has long been answered.
  virtual void cacheUsageReportSendDidFail(const std::string& errorMessage) = 0;
};

// Makes one cache usage report on a thread of its own, and keeps it for clients. The agent has at most one of these,
// and replaces it only when it is not running; a request that sends the report holds the job meanwhile. Any thread. The
// destructor cancels the report.
class CacheUsageJob final {
 public:
  static constexpr std::string_view errorDomain = "CacheUsageJobErrorDomain";

  CacheUsageJob(CacheHost& agent, const PlanLastsStore& lasts, CacheUsageJobHost& host);

  bool isRunning() const;  // or still sending the report
  void cancel() { thread_.request_stop(); }
  // "state" ("running", "done", "cancelled" or "failed") and "progress", then also "report" or "error".
  Json statusJSON() const;
  // Sends the report now, or once it is done: {"result": "sent"} or {"result": "queued"}.
  Result<Json> sendToSupportWithEmailAddress(const std::optional<std::string>& emailAddress);

 private:
  void run(const std::stop_token& stop);
  Result<Json> generateReport(const std::stop_token& stop);
  void sendQueuedReport(const Result<Json>& report, const std::string& emailAddress);

  CacheHost& agent_;
  const PlanLastsStore& lasts_;
  CacheUsageJobHost& host_;

  mutable std::mutex mutex_;  // guards all below
  std::string_view state_ = "running";
  std::string progress_ = "Starting";
  std::optional<Json> report_;
  std::optional<std::string> errorMessage_;
  std::optional<std::string> pendingSendEmailAddress_;  // empty for a queued send without an address
  bool ended_ = false;

  std::jthread thread_;  // declared last, so that it ends first
};

}  // namespace kiv
