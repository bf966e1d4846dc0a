#include "kivagent/server/ServicesForRuns.h"

#include "core/base/ZoLog.h"
#include "kivagent/server/Kiv5Folders.h"
#include "kivagent/server/OnlineService.h"
#include "kivagent/server/Plans.h"
#include "online/KivProService.h"

namespace kiv {

Result<BackupPlan> ServicesForRuns::changeBackupPlan(int64_t planDbId, const std::function<void(BackupPlan&)>& change) {
  auto plan = TRY(server_.plans.changeBackupPlan(planDbId, change));
  tellClients(server_, plan);
  return plan;
}

Result<BackupPlan> ServicesForRuns::addKiv5Buckets(int64_t planDbId, OpDelegate& opDelegate) {
  return kiv::addKiv5Buckets(server_, planDbId, opDelegate);
}

void ServicesForRuns::setCachedWiFiSSID(std::optional<std::string> name) {
  const std::lock_guard lock(mutex_);
  wiFiSSID_ = std::move(name);
  wiFiSSIDDate_ = now();
}

std::optional<std::string> ServicesForRuns::cachedWiFiSSID() {
  constexpr std::chrono::seconds kLifetime{60};
  const std::lock_guard lock(mutex_);
  if (!wiFiSSID_ || now() - wiFiSSIDDate_ <= kLifetime) return wiFiSSID_;
  LOG_DEBUG("ignoring cached WiFi SSID");
  return {};
}

bool ServicesForRuns::isCentrallyManaged() {
  return server_.identity.isManaged();
}

Result<> ServicesForRuns::uploadKivPremiumStats(const BackupPlan& plan, uint64_t totalStoredSize,
                                                const std::vector<std::shared_ptr<const BackupRecord>>& records,
                                                OpDelegate& opDelegate) {
  return kiv::uploadKivPremiumStats(server_, plan, totalStoredSize, records, opDelegate);
}

Result<> ServicesForRuns::sendActivityEmail(const std::string& htmlBody, const std::string& subject,
                                            const std::string& planUUID) {
  return kiv::sendActivityEmail(server_, htmlBody, subject, planUUID);
}

Result<> ServicesForRuns::saveBackupPlanStats(Json stats, OpDelegate& opDelegate) {
  const auto keyPair = TRY(server_.identity.keyPair());
  stats["computerSerial"] = TRY(server_.identity.serial());
  stats["publicKeyPEM"] = TRY(keyPair->publicKeyPEM());
  return KivProService(server_.services, &opDelegate).saveBackupPlanStats(stats);
}

uint64_t ServicesForRuns::countOfStorageRequests() {
  return server_.cloud.countedRequests;
}

}  // namespace kiv
