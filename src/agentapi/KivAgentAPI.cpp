#include "agentapi/KivAgentAPI.h"

#include <algorithm>
#include <thread>

#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/http/HTTPTransactionImpl.h"

namespace kiv {
namespace {

template <class Record>
Result<std::vector<Record>> records(const Result<Json>& reply) {
  if (!reply) return fail(reply.error());
  std::vector<Record> records;
  for (const Json& json : *reply) records.push_back(Record::fromJSON(json, Form::client));
  return records;
}

// Logs a failure, and hands it on.
template <class T>
Result<T> logged(std::string_view what, Result<T> result) {
  if (!result) LOG_ERROR("{}: {}", what, result.error());
  return result;
}

}  // namespace

Result<KivAgentAPI> KivAgentAPI::create(std::string clientUUID, std::string_view appPassword,
                                        const AgentAPIConstants& constants) {
  auto authenticator = TRY(logged("KivAgentAPI: error creating APIAuthenticator",
                                  constants.clientAPIAuthenticatorForAppPassword(appPassword)));
  KivAgentAPI api(std::move(clientUUID), constants, std::move(authenticator));
  api.usesKeyFile_ = appPassword == settings::kDefaultAppPassword;
  api.passwordIsSecret_ = !appPassword.empty() && !api.usesKeyFile_;
  return api;
}

APIAuthenticator KivAgentAPI::authenticator() const {
  const auto key = usesKeyFile_ ? constants_.readClientKey() : std::nullopt;
  return key ? APIAuthenticator::withDerivedAppPassword(*key).value_or(apiAuthenticator_) : apiAuthenticator_;
}

Result<Bytes> KivAgentAPI::executeRequest(const std::string& uri, std::string_view method,
                                          std::string_view body) const {
  const std::string url = fmt::format("http://127.0.0.1:{}{}", constants_.agentRequestPort, uri);
  if (!uri.starts_with('/') || !std::ranges::all_of(uri, isURLCharacter))
    return logged<Bytes>("KivAgentAPI", fail(errorDomain, -1, "invalid URL " + url));

  const APIAuthenticator authenticator = this->authenticator();
  const std::string encrypted = method == "GET" ? "" : authenticator.encrypt(std::string(body));
  const std::string date = std::to_string(wholeSecondsSince1970(now()));
  WriteBuffer reply(1 << 30);  // the longest are logs
  HTTPTransactionImpl transaction(url, std::string(method), reply);
  transaction.setStayOnThisComputer(true);
  transaction.setRequestHeader(clientUUID_, apiheader::kClientUUID);
  transaction.setRequestHeader(date, apiheader::kDateSeconds);
  transaction.setRequestHeader(std::string(settings::kApiSharedSecret), apiheader::kSharedSecret);
  transaction.setRequestHeader(authenticator.base64HMAC(date, bytesOf(encrypted)), apiheader::kHMAC);
  const auto sent = logged("KivAgent: error executing transaction",
                           transaction.executeTransaction(bytesOf(encrypted), nullptr, timeout_));
  if (!sent && sent.error().isErrorWithDomain(kURLErrorDomain, url::kCannotConnect))
    return fail(sent.error().errorWithModifiedDescription(
        fmt::format("{}. Is KivAgent running on port {}?", sent.error().description(), constants_.agentRequestPort)));
  TRY(sent);

  if (transaction.responseCode() != 200)
    return logged<Bytes>("KivAgent: got error response", fail(errorFromResponse(transaction.refusal())));
  const auto replyDate = transaction.responseHeaderForKey(apiheader::kDateSeconds);
  const auto replyHMAC = transaction.responseHeaderForKey(apiheader::kHMAC);
  if (!replyDate || !replyHMAC || !authenticator.isValidHMAC(*replyHMAC, *replyDate, reply.bytes()))
    return logged<Bytes>("KivAgentAPI", fail(errorDomain, -1, "HMAC of agent response doesn't match expected"));
  return logged("error decrypting response", authenticator.decrypt(reply.bytes()));
}

Result<Bytes> KivAgentAPI::execute(const APICall& call) const {
  const auto [method, uri, body] = call.request();
  return executeRequest(uri, method, body);
}

Result<Json> KivAgentAPI::executeJSON(const APICall& call) const {
  const Bytes reply = TRY(execute(call));
  return json::parse(reply);
}

// Error replies are plain JSON: an agent that refuses the key has none in common with the client.
Error KivAgentAPI::errorFromResponse(ByteView body) const {
  const auto json = json::parse(body);
  auto error = json ? Error::fromJSON(*json) : std::nullopt;
  if (!error) return Error(errorDomain, -1, "agent error");
  if (delegate_ && error->isErrorWithDomain(APICall::errorDomain, code::kWrongPassword))
    mainQueue_->runAndWait([&] { delegate_->kivAgentAPIAuthenticationDidFail(*error); });
  return *error;
}

Result<> KivAgentAPI::requireSecretKey() const {
  if (passwordIsSecret_ || (usesKeyFile_ && constants_.readClientKey())) return {};
  // Where no agent runs, a password wouldn't help.
  const auto login = execute({Route::login});
  if (!login && login.error().isErrorWithDomain(kURLErrorDomain, url::kCannotConnect)) return fail(login.error());
  return fail(
      errorDomain, code::kWrongPassword,
      fmt::format("No app password in KIV_PASSWORD. Where none has been set, only root and the group {} have access",
                  settings::kAdministratorsGroup));
}

Result<> KivAgentAPI::setAppPassword(const std::string& newPassword) {
  TRY(requireSecretKey());
  TRY(execute({Route::setAppPassword, {{"newPassword", newPassword}}}));
  // Without a password the agent's key is the one in the file.
  auto client = TRY(create(clientUUID_, newPassword.empty() ? settings::kDefaultAppPassword : newPassword, constants_));
  apiAuthenticator_ = std::move(client.apiAuthenticator_);
  usesKeyFile_ = client.usesKeyFile_;
  passwordIsSecret_ = client.passwordIsSecret_;
  return {};
}

Result<> KivAgentAPI::setProGroup(const std::string& scriptKeyId, const std::string& privateKeyPEM,
                                  const std::optional<std::string>& groupUUID) const {
  TRY(requireSecretKey());
  APICall call{Route::setProGroup, {{"scriptKeyId", scriptKeyId}, {"privateKeyPEM", privateKeyPEM}}};
  json::setIfPresent(call.parameters, "groupUUID", groupUUID);
  TRY(execute(call));
  return {};
}

Result<std::vector<BackupPlan>> KivAgentAPI::allBackupPlans() const {
  return records<BackupPlan>(executeJSON({Route::allBackupPlans}));
}

Result<std::vector<StorageLocation>> KivAgentAPI::allStorageLocations() const {
  return records<StorageLocation>(executeJSON({Route::allStorageLocations}));
}

Result<std::vector<Activity>> KivAgentAPI::latestBackupActivities() const {
  return records<Activity>(executeJSON({Route::latestBackupActivities}));
}

Result<std::string> KivAgentAPI::activityLogForUUID(const std::string& activityUUID) const {
  const Bytes log = TRY(execute({Route::activityLog, {{"activityUUID", activityUUID}}}));
  return asUTF8(textOf(log));
}

Result<> KivAgentAPI::startBackupPlan(int64_t planDbId) const {
  TRY(execute(
      {Route::startBackupPlan,
       {{"backupPlanId", planDbId}, {"validate", false}, {"applyRetentionRulesOnly", false}, {"cleanupOnly", false}}}));
  return {};
}

Result<> KivAgentAPI::stopBackupPlan(int64_t planDbId) const {
  TRY(execute({Route::stopBackupPlan, {{"backupPlanId", planDbId}}}));
  return {};
}

Result<> KivAgentAPI::pauseBackups(Date until) const {
  TRY(execute({Route::pauseBackups, {{"resumeDate", wholeSecondsSince1970(until)}}}));
  return {};
}

Result<> KivAgentAPI::resumeBackups() const {
  TRY(execute({Route::resumeBackups}));
  return {};
}

Result<std::optional<Date>> KivAgentAPI::resumeDate() const {
  return json::date(TRY(executeJSON({Route::resumeDate})), "resumeDate");
}

Result<std::optional<Date>> KivAgentAPI::nextBackupTimeForBackupPlan(const BackupPlan& plan) const {
  return json::date(TRY(executeJSON({Route::backupTimesForBackupPlan, plan.toJSON()})), "nextBackupTime");
}

Result<Kiv5Tree> KivAgentAPI::kiv5TreeForBlobKey(const BlobKey& blobKey, const std::string& planUUID,
                                                 const std::string& bucketUUID, int64_t storageLocationId,
                                                 const std::optional<std::string>& encryptionPassword,
                                                 std::chrono::milliseconds betweenQuestions) const {
  const Json bucket{{"storageLocationId", storageLocationId}, {"planUUID", planUUID}, {"bucketUUID", bucketUUID}};
  APICall startCaching{Route::startCachingTreeIndexes, bucket};
  json::setIfPresent(startCaching.parameters, "encryptionPassword", encryptionPassword);
  APICall readTree{Route::kiv5Tree, startCaching.parameters};
  readTree.parameters["blobKey"] = blobKey.toJSON();

  const auto tree = executeJSON(readTree);
  if (tree) return Kiv5Tree::fromJSON(*tree);
  if (tree.error().code() != code::kNotFound) return fail(tree.error());
  LOG_INFO("tree not found; refreshing cache and then trying again");
  TRY(execute(startCaching));
  for (bool hasEnded = false; !hasEnded;) {
    std::this_thread::sleep_for(betweenQuestions);
    const auto status = executeJSON({Route::treeIndexCachingStatus, bucket});
    // -2: the agent forgets a job once a client has seen its end, and that may have been another client.
    if (!status && status.error().code() != code::kNotFound) return fail(status.error());
    hasEnded = !status || json::truth(*status, "finished").value_or(false);
    if (!hasEnded) LOG_DEBUG("{}", json::text(*status, "message").value_or(""));
  }
  return Kiv5Tree::fromJSON(TRY(executeJSON(readTree)));
}

Result<int32_t> KivAgentAPI::logLevel() const {
  const auto level = json::integer(TRY(executeJSON({Route::logLevel})), "logLevel");
  if (!level) return fail(errorDomain, -1, "missing logLevel in response");
  return static_cast<int32_t>(*level);
}

Result<std::optional<bool>> KivAgentAPI::hideMenubarIcon() const {
  return json::truth(TRY(executeJSON({Route::hideMenubarIcon})), "hideMenubarIcon");
}

Result<std::optional<bool>> KivAgentAPI::animateMenubarIcon() const {
  return json::truth(TRY(executeJSON({Route::animateMenubarIcon})), "animateMenubarIcon");
}

Result<std::optional<bool>> KivAgentAPI::suppressAllUserNotifications() const {
  return json::truth(TRY(executeJSON({Route::suppressAllUserNotifications})), "suppressAllUserNotifications");
}

Result<> KivAgentAPI::sendWiFiSSID(const std::optional<std::string>& wiFiSSID) const {
  LOG_DEBUG("wiFiSSID {}", wiFiSSID.value_or(""));
  APICall call{Route::sendWiFiSSID};
  json::setIfPresent(call.parameters, "wiFiSSID", wiFiSSID);
  TRY(executeJSON(call));
  return {};
}

Result<> KivAgentAPI::skipAppUpdateVersion(const std::string& updateVersion) const {
  TRY(execute({Route::skipAppUpdateVersion, {{"updateVersion", updateVersion}}}));
  return {};
}

Result<> KivAgentAPI::installAppUpdate() const {
  TRY(execute({Route::installAppUpdate}));
  return {};
}

}  // namespace kiv
