#include "kivagent/management/SyncCycle.h"

#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "kivagent/management/SyncReply.h"
#include "kivagent/management/SyncRequest.h"
#include "online/KivProService.h"

namespace kiv {

Result<> SyncCycle::run(OpDelegate& opDelegate) {
  const auto keyPair = TRY(server_.identity.keyPair());
  commands_.forgetEndedRestores();
  const Json reply = TRY(exchange(*keyPair, opDelegate));

  const auto encryptedKeyPEM = json::text(reply, "encryptedGroupPrivateKeyPEM");
  const auto encryptedPassphrase = json::text(reply, "encryptedGroupPrivateKeyPassphrase");
  if (encryptedKeyPEM && encryptedPassphrase) {
    TRY(openGroupKey(*encryptedKeyPEM, *encryptedPassphrase, *keyPair));
    const auto applied = applyReply(server_, reply, group_->key, appPasswordDidChange_);
    if (const Json* const commands = json::array(reply, "commands")) commands_.run(*commands, group_->key, opDelegate);
    TRY(applied);
  } else {
    LOG_DEBUG("computer is not in a group");
    group_.reset();
    TRY(deactivateManagedRecords(server_));
  }
  // Reached only when the reply was applied: after a failure, the service sends again what has changed since
  // lastSyncTime_.
  lastSyncTime_ = reply.contains("lastSyncTime") ? reply["lastSyncTime"] : Json();
  updateInterval_ = json::number(reply, "updateIntervalSeconds").value_or(0);
  return {};
}

Result<Json> SyncCycle::exchange(const RSAKey& keyPair, OpDelegate& opDelegate) {
  const KivProService service(server_.services, &opDelegate);
  if (!group_) {
    const auto plans = TRY(server_.plans.allBackupPlans());
    const Json params = TRY(paramsWithFacts(keyPair, plans));
    return service.sync(params);
  }
  // Records lose their mark when they are read: a change during the request sets it again.
  RecordsToSync records = TRY(takeRecordsToSync(server_.database));
  setSyncNeeded(records, std::move(unsent_));
  const auto send = [&]() -> Result<Json> {
    Json params = TRY(paramsWithFacts(keyPair, records.backupPlans));
    const KivAgentConfig settings = TRY(server_.settings.takeSyncNeeded());
    settingsAreUnsent_ |= settings.syncNeeded;
    if (settingsAreUnsent_) params["settings"] = settingsToSend(settings, group_->key);
    params.update(recordsToSend(server_, records, group_->key));
    params["commandResponses"] = commands_.responses();
    return service.sync(params);
  };
  auto reply = send();
  if (reply) {
    unsent_ = {};
    settingsAreUnsent_ = false;
    commands_.responsesWereSent();
  } else {
    unsent_ = std::move(records);
  }
  return reply;
}

Result<Json> SyncCycle::paramsWithFacts(const RSAKey& keyPair, const std::vector<BackupPlan>& plans) {
  Json params = TRY(computerFacts(server_, keyPair, plans));
  if (!lastSyncTime_.is_null()) params["lastSyncTime"] = lastSyncTime_;
  return params;
}

Result<> SyncCycle::openGroupKey(const std::string& encryptedKeyPEM, const std::string& encryptedPassphrase,
                                 const RSAKey& keyPair) {
  if (group_ && group_->encryptedKeyPEM == encryptedKeyPEM && group_->encryptedPassphrase == encryptedPassphrase)
    return {};
  group_.reset();
  const SecretBytes passphrase = TRY(keyPair.decrypt(decodeBase64(encryptedPassphrase)));
  RSAKey key = TRY(RSAKey::privateKey(encryptedKeyPEM, errorDomain, passphrase));
  group_ = std::make_unique<const Group>(Group{encryptedKeyPEM, encryptedPassphrase, std::move(key)});
  return {};
}

}  // namespace kiv
