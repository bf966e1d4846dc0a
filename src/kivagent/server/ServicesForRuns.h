#pragma once

#include <mutex>

#include "core/base/Date.h"
#include "kivagent/run/RunHost.h"

namespace kiv {

class KivServer;

// The rest of the agent, as runs see it.
class ServicesForRuns final : public RunServices {
 public:
  explicit ServicesForRuns(KivServer& server) : server_(server) {}

  void setCachedWiFiSSID(std::optional<std::string> name);

  Result<BackupPlan> changeBackupPlan(int64_t planDbId, const std::function<void(BackupPlan&)>& change) override;
  Result<BackupPlan> addKiv5Buckets(int64_t planDbId, OpDelegate& opDelegate) override;
  std::optional<std::string> cachedWiFiSSID() override;
  bool isCentrallyManaged() override;
  Result<> uploadKivPremiumStats(const BackupPlan& plan, uint64_t totalStoredSize,
                                 const std::vector<std::shared_ptr<const BackupRecord>>& records,
                                 OpDelegate& opDelegate) override;
  Result<> sendActivityEmail(const std::string& htmlBody, const std::string& subject,
                             const std::string& planUUID) override;
  Result<> saveBackupPlanStats(Json stats, OpDelegate& opDelegate) override;
  uint64_t countOfStorageRequests() override;

 private:
  KivServer& server_;
  std::mutex mutex_;  // guards the two below
  std::optional<std::string> wiFiSSID_;
  Date wiFiSSIDDate_;
};

}  // namespace kiv
