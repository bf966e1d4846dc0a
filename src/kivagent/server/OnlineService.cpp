#include "kivagent/server/OnlineService.h"

#include "core/base/ZoLog.h"
#include "kivagent/settings/AgentCrashReport.h"
#include "online/LogFileSender.h"

namespace kiv {
namespace {

// What identifies this computer to the service.
struct Account {
  std::string gcsCreds, computerSerial;
};

Result<Account> accountOf(KivServer& server, int64_t storageLocationDbId) {
  TRY(server.services.url("online"));  // fails first, since this error says most
  Account account;
  account.gcsCreds = TRY(server.secrets.load(Secret::passwordForStorageLocationDbId(storageLocationDbId)));
  account.computerSerial = TRY(server.identity.serial());
  return account;
}

Result<Account> premiumAccount(KivServer& server) {
  TRY(server.services.url("online"));
  const StorageLocation location = TRY(server.locations.kivPremiumStorageLocation());
  return accountOf(server, location.dbId.value_or(0));
}

}  // namespace

// --- Support ---

Result<> sendLogFile(KivServer& server, const std::optional<std::string>& emailAddress) {
  const KivService service(server.services, &server.opDelegate());
  return LogFileSender(service, server.constants).sendAgentLogFiles(emailAddress);
}

void sendCrashReports(KivServer& server) {
  if (const auto settings = server.settings.load(); !settings || !settings->sendCrashReports) return;
  const auto reports = AgentCrashReport::allCrashReports(server.constants.root);
  if (!reports) {
    LOG_ERROR("failed to find crash reports: {}", reports.error());
    return;
  }
  const auto location = server.locations.kivPremiumStorageLocation();
  const KivService service(server.services, &server.opDelegate());
  for (const AgentCrashReport& report : *reports) {
    const auto sent = report.sendToKivService(
        [&](ByteView bytes) { return service.sendCrashReport(bytes, location ? location->username : std::nullopt); });
    if (!sent) LOG_INFO("{} was not sent: {}", report.path(), sent.error());
  }
}

// --- Premium storage ---

Result<Json> kivPremiumStoredSize(KivServer& server, const std::string& planUUID) {
  const Account account = TRY(premiumAccount(server));
  return KivService(server.services, &server.opDelegate())
      .getKivPremiumStoredSize(account.gcsCreds, account.computerSerial, planUUID);
}

Result<> sendActivityEmail(KivServer& server, const std::string& htmlBody, const std::string& subject,
                           const std::optional<std::string>& planUUID) {
  const Account account = TRY(premiumAccount(server));
  return KivService(server.services, &server.opDelegate())
      .sendActivityEmail(account.gcsCreds, account.computerSerial, subject, htmlBody, planUUID);
}

Result<> deleteKivPremiumBackupPlan(KivServer& server, const StorageLocation& location, const std::string& planUUID) {
  const Account account = TRY(accountOf(server, location.dbId.value_or(0)));
  return KivService(server.services, &server.opDelegate())
      .deleteKivPremiumBackupPlan(account.gcsCreds, planUUID, account.computerSerial);
}

Result<> uploadKivPremiumStats(KivServer& server, const BackupPlan& plan, uint64_t totalStoredSize,
                               const std::vector<std::shared_ptr<const BackupRecord>>& records,
                               OpDelegate& opDelegate) {
  const Account account = TRY(accountOf(server, plan.storageLocationDbId.value_or(0)));
  Json documents = Json::array();
  for (const auto& record : records) documents.push_back(record->toJSON(BackupRecord::Errors::counted));
  return KivService(server.services, &opDelegate)
      .uploadKivPremiumStats(account.gcsCreds, account.computerSerial, plan.planUUID, plan.name.value_or(""),
                             totalStoredSize, std::move(documents));
}

}  // namespace kiv
