#include "kivagent/management/SyncRequest.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "core/base/Settings.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/ProEncryptedObject.h"
#include "core/io/Files.h"
#include "kivagent/management/SyncCycle.h"
#include "platform/Computer.h"
#include "platform/FullDiskAccess.h"
#include "platform/System.h"
#include "storage/SharedSecrets.h"

namespace kiv {
namespace {

constexpr int64_t kMostErrors = 100;  // of one activity

void encryptInto(Json& object, const char* key, ByteView secret, const RSAKey& groupKey) {
  if (const auto encrypted = ProEncryptedObject::encrypt(secret, groupKey))
    object[key] = *encrypted;
  else
    LOG_ERROR("the management service doesn't get \"{}\": {}", key, encrypted.error());
}

// A secret that doesn't exist is no failure. `keyAsReceived` is where a key is stored when the service sends it back.
void encryptInto(Json& object, const char* key, const SecretStore& secrets, const Secret& secret,
                 const RSAKey& groupKey, const std::optional<Secret>& keyAsReceived = {}) {
  const auto stored = secrets.load(secret);
  if (!stored) {
    if (!stored.error().isNotFound()) LOG_ERROR("failed to read \"{}\": {}", key, stored.error());
    return;
  }
  encryptInto(object, key, keyAsReceived ? secretBytes(decodeBase64(*stored)) : secretBytes(bytesOf(*stored)),
              groupKey);
  if (const auto noted = noteSentSecret(secrets, keyAsReceived.value_or(secret), *stored); !noted)
    LOG_ERROR("failed to note what was sent to the management service: {}", noted.error());
}

// Whether the text is one private key and nothing else. OpenSSL can't tell: it doesn't know OpenSSH's form.
bool isPrivateKeyPEM(std::string_view text) {
  constexpr std::string_view kBegin = "-----BEGIN ", kLabelEnd = "PRIVATE KEY-----";
  text = text.substr(0, text.find_last_not_of(" \r\n") + 1);
  if (!text.starts_with(kBegin)) return false;
  const size_t labelEnd = text.find('\n');
  std::string_view label = text.substr(kBegin.size(), labelEnd - kBegin.size());
  if (label.ends_with('\r')) label.remove_suffix(1);
  const std::string end = fmt::format("-----END {}", label);
  return labelEnd != text.npos && label.ends_with(kLabelEnd) &&
         text.find("-----", labelEnd) == text.size() - end.size() && text.ends_with(end);
}

// Clients name the file, and the agent may read every file of this computer: it sends nothing but keys.
Result<std::string> privateKeyInFile(const std::string& path) {
  constexpr uintmax_t kMostBytes = 65'536;
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error) || std::filesystem::file_size(path, error) > kMostBytes)
    return fail(SyncCycle::errorDomain, -1, path + " is not a private key");
  const Bytes content = TRY(contentsOfFile(path));
  std::string text(textOf(content));
  if (!isPrivateKeyPEM(text)) return fail(SyncCycle::errorDomain, -1, path + " is not a private key");
  return text;
}

Json toSend(KivServer& server, const StorageLocation& location, const RSAKey& groupKey) {
  Json entry = location.toJSON();
  if (location.active && !location.privateKeyPath.value_or("").empty()) {
    if (const auto key = privateKeyInFile(*location.privateKeyPath))
      entry["privateKey"] = *key;
    else
      LOG_ERROR("the management service doesn't get the key of {}: {}", location.uuid.value_or(""), key.error());
  }
  const int64_t dbId = location.dbId.value_or(0);
  encryptInto(entry, "encryptedPassword", server.secrets, Secret::passwordForStorageLocationDbId(dbId), groupKey);
  encryptInto(entry, "encryptedPrivateKeyPassphrase", server.secrets,
              Secret::privateKeyPassphraseForStorageLocationDbId(dbId), groupKey);
  return entry;
}

Json toSend(KivServer& server, const BackupPlan& plan, const RSAKey& groupKey) {
  Json entry = plan.toJSON();
  const int64_t dbId = plan.planDbId.value_or(0);
  if (plan.isEncrypted) {
    encryptInto(entry, "encryptedDerivedEncryptionKey", server.secrets,
                Secret::derivedEncryptionKeyForBackupPlanDbId(dbId), groupKey,
                Secret::proDerivedEncryptionKeyForBackupPlanDbId(dbId));
    encryptInto(entry, "encryptedEncryptionPassword", server.secrets, Secret::encryptionPasswordForBackupPlanDbId(dbId),
                groupKey);
  }
  encryptInto(entry["emailReportJSON"], "encryptedPassword", server.secrets,
              Secret::smtpPasswordForBackupPlanDbId(dbId), groupKey);
  return entry;
}

Json toSend(KivServer& server, const Activity& activity) {
  Json entry = activity.toJSON();
  if (activity.errorCount == 0) return entry;
  if (const auto errors = server.activities.activityErrors(activity.uuid, kMostErrors)) {
    entry["errors"] = Json::array();
    for (const ActivityError& error : *errors) entry["errors"].push_back(error.toJSON());
  } else {
    LOG_ERROR("sync: failed to fetch activity_errors for {}: {}", activity.uuid, errors.error());
  }
  if (const auto summary = server.activities.activityErrorsSummary(activity.uuid); summary && !summary->is_null())
    entry["errorsSummary"] = *summary;
  return entry;
}

// The earliest date, if all active plans have one.
std::optional<Date> lastBackedUp(const std::vector<BackupPlan>& plans) {
  std::optional<Date> earliest;
  for (const BackupPlan& plan : plans) {
    if (!plan.active) continue;
    if (!plan.lastBackedUp) return std::nullopt;
    earliest = std::min(earliest.value_or(*plan.lastBackedUp), *plan.lastBackedUp);
  }
  return earliest;
}

}  // namespace

Result<Json> computerFacts(KivServer& server, const RSAKey& keyPair, const std::vector<BackupPlan>& plans) {
  const std::string serial = TRY(server.identity.serial()), publicKeyPEM = TRY(keyPair.publicKeyPEM());
  const std::string osVersion = TRY(System::productVersion());
  const bool fullDiskAccessGranted = TRY(FullDiskAccess::granted());
  Json facts{{"kivVersion", settings::kVersion}, {"osVersion", osVersion},
             {"computerSerial", serial},         {"fullDiskAccessGranted", fullDiskAccessGranted},
             {"publicKeyPEM", publicKeyPEM},     {"computerName", Computer::name()}};
  if (const auto date = lastBackedUp(plans)) facts["lastBackedUp"] = secondsSince1970(*date);
  return facts;
}

Json settingsToSend(const KivAgentConfig& settings, const RSAKey& groupKey) {
  Json json{{"logLevel", settings.logLevel},
            {"autoUpdate", settings.autoUpdate},
            {"throttleDiskIO", settings.throttleDiskIO},
            {"hideMenubarIcon", settings.hideMenubarIcon},
            {"animateMenubarIcon", settings.animateMenubarIcon},
            {"suppressAllUserNotifications", settings.suppressAllUserNotifications},
            {"sendCrashReports", settings.sendCrashReports}};
  if (settings.appPassword && settings.appPasswordIsSet())
    encryptInto(json, "encryptedAppPassword", bytesOf(*settings.appPassword), groupKey);
  return json;
}

Json recordsToSend(KivServer& server, const RecordsToSync& records, const RSAKey& groupKey) {
  std::set<int64_t> usedByChangedPlans;
  std::map<int64_t, const StorageLocation*> locations;
  for (const BackupPlan& plan : records.backupPlans)
    if (!plan.managed && plan.syncNeeded) usedByChangedPlans.insert(plan.storageLocationDbId.value_or(0));
  for (const StorageLocation& location : records.storageLocations) locations[location.dbId.value_or(0)] = &location;
  const auto setLocationUUID = [&](Json& entry, const std::optional<int64_t>& dbId) {
    if (const auto found = locations.find(dbId.value_or(0)); found != locations.end())
      json::setIfPresent(entry, "storageLocationUUID", found->second->uuid);
    else if (dbId)
      LOG_ERROR("missing Storage Location {}", *dbId);
  };

  Json updatedLocations = Json::array(), updatedPlans = Json::array(), updatedActivities = Json::array();
  for (const StorageLocation& location : records.storageLocations) {
    const bool hasChanged = location.syncNeeded && !location.managed && !location.provider().isPremium &&
                            locationWithUUID(records.storageLocations, location.uuid) == &location;
    if (hasChanged || usedByChangedPlans.contains(location.dbId.value_or(0)))
      updatedLocations.push_back(toSend(server, location, groupKey));
  }
  for (const BackupPlan& plan : records.backupPlans) {
    if (plan.managed || !plan.syncNeeded) continue;
    Json entry = toSend(server, plan, groupKey);
    setLocationUUID(entry, plan.storageLocationDbId);
    updatedPlans.push_back(std::move(entry));
  }
  for (const Activity& activity : records.activities) {
    Json entry = toSend(server, activity);
    setLocationUUID(entry, activity.storageLocationDbId);
    updatedActivities.push_back(std::move(entry));
  }
  return {{"updatedStorageLocations", std::move(updatedLocations)},
          {"updatedBackupPlans", std::move(updatedPlans)},
          {"updatedActivities", std::move(updatedActivities)}};
}

}  // namespace kiv
