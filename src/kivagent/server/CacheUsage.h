#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "kivagent/cache/CacheUsageJob.h"
#include "kivagent/server/KivServer.h"
#include "online/KivService.h"

namespace kiv {

// The one report on the local cache that clients can ask for. Any thread.
class CacheUsage final : private CacheUsageJobHost {
 public:
  explicit CacheUsage(KivServer& server) : server_(server) {}

  void start();  // does nothing while one is being made
  void cancel();
  Json status() const;
  Result<Json> send(const std::optional<std::string>& emailAddress);

 private:
  Result<> sendCacheUsageReport(const Json& report, const std::optional<std::string>& emailAddress) override {
    return KivService(server_.services, &server_.opDelegate()).sendCacheUsageReport(report, emailAddress);
  }
  void cacheUsageReportSendDidFail(const std::string& errorMessage) override {
    server_.delegate.kivServerCacheUsageReportSendDidFail(errorMessage);
  }
  std::shared_ptr<CacheUsageJob> job() const;

  KivServer& server_;
  mutable std::mutex mutex_;  // guards job_
  std::shared_ptr<CacheUsageJob> job_;
};

}  // namespace kiv
