#include "online/KivService.h"

#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "model/CacheUsageSummary.h"
#include "online/ServiceRequest.h"
#include "platform/Computer.h"

namespace kiv {
namespace {

constexpr std::string_view kAccounts = "accountsSecret", kSupport = "supportSecret", kReports = "reportsSecret";

Bytes written(const Json& body) {
  const std::string text = json::write(body);
  return Bytes(text.begin(), text.end());
}

// The service could do nothing with an empty text.
Result<> checkTexts(const Json& body) {
  for (const auto& [key, value] : body.items())
    if (value == "") return fail(KivService::errorDomain, -1, "missing " + key);
  return {};
}

void setUnlessEmpty(Json& body, const char* key, const std::optional<std::string>& text) {
  if (text && !text->empty()) body[key] = *text;
}

}  // namespace

Result<ServiceRequest> KivService::requestTo(const std::string& path, std::string_view secretName) const {
  ServiceRequest request{
      .errorDomain = errorDomain, .method = "POST", .headers = {{"Content-Type", "application/json"}}};
  request.url = TRY(settings_.url("online"));
  request.url += path;
  if (!secretName.empty()) {
    std::string secret = TRY(settings_.secret("online", secretName));
    request.headers["X-Kiv-Shared-Secret"] = std::move(secret);
  }
  return request;
}

Result<Bytes> KivService::post(const Json& body, const std::string& path, std::string_view secretName) const {
  TRY(checkTexts(body));
  ServiceRequest request = TRY(requestTo(path, secretName));
  request.body = written(body);
  return request.perform(opDelegate_);
}

Result<> KivService::sendToSupport(ServiceRequest request, const char* contentType, Bytes body) const {
  request.headers["Content-Type"] = contentType;
  request.body = std::move(body);
  request.timeoutSeconds = 180;
  TRY(request.perform(opDelegate_));
  return {};
}

// --- Accounts ---

Result<Json> KivService::emailVerificationRequired(const std::string& forEmailAddress) const {
  TRY(checkTexts({{"emailAddress", forEmailAddress}}));
  ServiceRequest request = TRY(requestTo("/premiumapi/v1/accounts/emailVerificationRequired"));
  request.method = "GET";
  request.headers.clear();
  request.url += "?emailAddress=" + stringByEscapingURLCharacters(forEmailAddress);
  const Bytes reply = TRY(request.perform(opDelegate_));
  return json::parse(reply);
}

Result<> KivService::setAccountPassword(const std::string& password, const std::string& forEmailAddress,
                                        const std::string& verificationCode) const {
  const Json body = {{"password", password}, {"emailAddress", forEmailAddress}, {"verificationCode", verificationCode}};
  TRY(post(body, "/premiumapi/v1/accounts/setPassword", kAccounts));
  return {};
}

Result<> KivService::verifyAccountPassword(const std::string& password,
                                           const std::optional<std::string>& twoFactorAuthenticationCode,
                                           const std::string& forEmailAddress) const {
  Json body = {{"emailAddress", forEmailAddress}, {"password", password}};
  setUnlessEmpty(body, "twoFactorAuthenticationCode", twoFactorAuthenticationCode);
  TRY(post(body, "/premiumapi/v1/accounts/verifyPassword", kAccounts));
  return {};
}

// --- Premium storage ---

Result<> KivService::uploadKivPremiumStats(const std::string& gcsCreds, const std::string& computerSerial,
                                           const std::string& planUUID, const std::string& planName,
                                           uint64_t totalStoredSize, Json backupRecords) const {
  const Json body = {{"gcsCreds", gcsCreds},
                     {"computerSerial", computerSerial},
                     {"computerName", Computer::name()},
                     {"planUUID", planUUID},
                     {"planName", planName},
                     {"totalStoredSize", totalStoredSize},
                     {"backupRecords", std::move(backupRecords)},
                     {"kivVersion", settings::kVersion}};
  TRY(checkTexts(body));
  ServiceRequest request = TRY(requestTo("/premiumapi/v2/computers/stats"));
  request.body = written(body);
  const auto mayPass = [](const Error& error) {
    return error.isTransientError() || (error.domain() == errorDomain && error.code() >= 500);
  };
  TRY(request.performPersistently(mayPass, pause_, opDelegate_));
  return {};
}

Result<std::string> KivService::getKivPremiumRegionName(const std::string& gcsCreds,
                                                        const std::string& computerSerial) const {
  const Json body = {{"gcsCreds", gcsCreds}, {"computerSerial", computerSerial}};
  const Bytes reply = TRY(post(body, "/premiumapi/v2/computers/getKivPremiumRegionName"));
  const Json answer = TRY(json::parse(reply));
  const std::string name = json::text(answer, "regionName").value_or("");
  if (name.empty()) return fail(errorDomain, -1, "Error retrieving region name for Kiv Premium subscription");
  return name;
}

Result<Json> KivService::getKivPremiumStoredSize(const std::string& gcsCreds, const std::string& computerSerial,
                                                 const std::string& planUUID) const {
  const Json body = {{"gcsCreds", gcsCreds}, {"computerSerial", computerSerial}, {"planUUID", planUUID}};
  const Bytes reply = TRY(post(body, "/premiumapi/v2/computers/storedSize"));
  return json::parse(reply);
}

Result<> KivService::deleteKivPremiumBackupPlan(const std::string& gcsCreds, const std::string& planUUID,
                                                const std::string& computerSerial) const {
  const Json body = {{"gcsCreds", gcsCreds},
                     {"computerSerial", computerSerial},
                     {"computerName", Computer::name()},
                     {"planUUID", planUUID}};
  TRY(post(body, "/premiumapi/v1/computers/deletePremiumBackupPlan"));
  return {};
}

Result<> KivService::sendActivityEmail(const std::string& gcsCreds, const std::optional<std::string>& computerSerial,
                                       const std::string& subject, const std::string& htmlBody,
                                       const std::optional<std::string>& planUUID) const {
  if (gcsCreds.empty()) return fail(errorDomain, -1, "missing creds");
  if (subject.empty()) return fail(errorDomain, -1, "missing email subject");
  if (htmlBody.empty()) return fail(errorDomain, -1, "missing email body");
  Json body = {{"gcsCreds", gcsCreds},
               {"computerSerial", computerSerial.value_or("")},
               {"computerName", Computer::name()},
               {"subject", subject},
               {"htmlBody", htmlBody}};
  setUnlessEmpty(body, "planUUID", planUUID);
  ServiceRequest request = TRY(requestTo("/premiumapi/v1/emailReports", kReports));
  request.body = written(body);
  TRY(request.perform(opDelegate_));
  return {};
}

Result<std::optional<std::string>> KivService::checkComputerStatus(const std::string& gcsCreds,
                                                                   const std::string& computerSerial) const {
  LOG_DEBUG("checking the computer's status");
  const Json body = {{"gcsCreds", gcsCreds}, {"computerSerial", computerSerial}};
  const Bytes reply = TRY(post(body, "/premiumapi/v2/computers/checkComputerStatus"));
  const Json answer = TRY(json::parse(reply));
  return json::text(answer, "status");
}

// --- Support ---

Result<> KivService::sendCrashReport(ByteView report, const std::optional<std::string>& emailAddress) const {
  ServiceRequest request = TRY(requestTo("/api/v1/crashReports", kSupport));
  if (emailAddress && !emailAddress->empty()) request.headers["x-kiv-email-address"] = *emailAddress;
  return sendToSupport(std::move(request), "text/plain", Bytes(report.begin(), report.end()));
}

Result<> KivService::sendAgentLog(Bytes logUpload) const {
  ServiceRequest request = TRY(requestTo("/api/v1/agentLogs", kSupport));
  return sendToSupport(std::move(request), "binary/octet-stream", std::move(logUpload));
}

Result<> KivService::sendCacheUsageReport(const Json& report, const std::optional<std::string>& emailAddress) const {
  Json body = {{"report", report},
               {"summaryText", CacheUsageSummary::textForReport(report)},
               {"computerName", Computer::name()},
               {"agentVersion", settings::kVersion}};
  setUnlessEmpty(body, "emailAddress", emailAddress);
  ServiceRequest request = TRY(requestTo("/api/v1/cacheUsageReports", kSupport));
  return sendToSupport(std::move(request), "application/json", written(body));
}

Result<> KivService::sendImportActivityLog(ByteView log) const {
  ServiceRequest request = TRY(requestTo("/api/v1/importActivityLog", kSupport));
  return sendToSupport(std::move(request), "binary/octet-stream", Bytes(log.begin(), log.end()));
}

}  // namespace kiv
