#include "kivagent/management/SyncReply.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "backupset/format/BackupSetPaths.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "kivagent/management/ReceivedLocation.h"
#include "kivagent/management/SyncCycle.h"
#include "kivagent/server/Locations.h"
#include "kivagent/server/Plans.h"
#include "kivagent/store/SyncMarks.h"
#include "storage/SharedSecrets.h"

namespace kiv {
namespace {

constexpr std::string_view kErrorDomain = SyncCycle::errorDomain;

// Gathers errors. The result is the first one, with the descriptions of all.
class Failures {
 public:
  void add(const std::string& what, const Result<>& result) {
    if (result) return;
    if (!first_) first_ = result.error();
    description_ += fmt::format("{}{}: {}", description_.empty() ? "" : "; ", what, result.error().description());
  }
  Result<> result() const {
    if (!first_) return {};
    return fail(first_->errorWithModifiedDescription(description_));
  }

 private:
  std::optional<Error> first_;
  std::string description_;
};

// --- Settings ---

void applySettings(KivServer& server, const Json& json, const RSAKey& groupKey,
                   const std::function<void()>& appPasswordDidChange, Failures& failures) {
  AgentSettings& settings = server.settings;
  const auto setAppPassword = [&]() -> Result<> {
    const auto password = TRY(receivedText(json, "encryptedAppPassword", groupKey, "appPassword is not a string"));
    // A group without an app password takes the computer's away.
    if (TRY(settings.setAppPassword(password.value_or(""), ChangedBy::service))) appPasswordDidChange();
    return {};
  };
  failures.add("app password", setAppPassword());
  if (const auto logLevel = json::integer(json, "logLevel"))
    failures.add("logLevel",
                 settings.setLogLevel(static_cast<int32_t>(std::clamp<int64_t>(*logLevel, 0, 5)), ChangedBy::service));
  for (const auto& [key, set] : {std::pair("autoUpdate", &AgentSettings::setAutoUpdate),
                                 {"throttleDiskIO", &AgentSettings::setThrottleDiskIO},
                                 {"hideMenubarIcon", &AgentSettings::setHideMenubarIcon},
                                 {"animateMenubarIcon", &AgentSettings::setAnimateMenubarIcon},
                                 {"suppressAllUserNotifications", &AgentSettings::setSuppressAllUserNotifications},
                                 {"sendCrashReports", &AgentSettings::setSendCrashReports}})
    if (const auto value = json::truth(json, key)) failures.add(key, (settings.*set)(*value, ChangedBy::service));
}

// --- Storage locations ---

// Keeps what this computer has found out by itself.
void keepOwnFields(StorageLocation& location, const StorageLocation& stored) {
  location.creationDate = stored.creationDate;
  location.updatedDate = stored.updatedDate;
  if (stored.s3BucketVersioningIsOn) location.s3BucketVersioningIsOn = stored.s3BucketVersioningIsOn;
  if (!location.regionName) location.regionName = stored.regionName;
  // The path of a folder, once it is in use, names the volume before a colon.
  const std::string path = location.path.value_or(""), storedPath = stored.path.value_or("");
  const size_t colon = storedPath.find(':');
  if (!location.provider().isFolder || !path.starts_with('/') || path.contains(':') || colon == storedPath.npos) return;
  std::error_code error;
  const auto folder = std::filesystem::weakly_canonical(path, error);
  const auto storedFolder = std::filesystem::path(storedPath.substr(0, colon) + storedPath.substr(colon + 1));
  // Only the path of a whole volume ends with a slash.
  if (!error && folder / "" == storedFolder.lexically_normal() / "") location.path = stored.path;
}

Result<> applyStorageLocation(KivServer& server, const Json& object, const RSAKey& groupKey,
                              const std::optional<std::string>& groupUUID) {
  ReceivedLocation received = TRY(ReceivedLocation::open(object, groupKey));
  StorageLocation& location = received.location;
  location.managed = groupUUID.has_value();
  location.proGroupUUID = groupUUID;

  const auto all = TRY(server.locations.allStorageLocations());
  const StorageLocation* const known = locationWithUUID(all, location.uuid);
  StorageLocation stored;
  if (known)
    stored = *known;
  else  // saved first: its secrets are stored under its id
    stored = TRY(server.locations.saveStorageLocation(location, ChangedBy::service));
  location.dbId = stored.dbId;
  bool hasChanged = false;
  if (location.active) hasChanged = TRY(received.storeSecrets(server));
  keepOwnFields(location, stored);
  if (!json::equal(location.toJSON(), stored.toJSON())) {
    TRY(server.locations.saveStorageLocation(location, ChangedBy::service));
    hasChanged = true;
  }
  if (known && hasChanged) return forgetListings(server, *location.dbId);
  return {};
}

// --- Backup plans ---

// Keeps the places of the folders, which runs have recorded on this computer.
void keepPlaces(BackupPlan& plan, const BackupPlan& stored) {
  bool areAllKnown = true;
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    const auto found = stored.backupFolderPlansByUUID.find(uuid);
    const auto isSamePlace = [&](const BackupFolderPlan& before) {
      if (folder.useDiskIdentifier != before.useDiskIdentifier) return false;
      if (!folder.useDiskIdentifier) return folder.localPath == before.localPath;
      return folder.diskIdentifier == before.diskIdentifier && folder.relativePath == before.relativePath;
    };
    if (found == stored.backupFolderPlansByUUID.end() || !isSamePlace(found->second)) {
      areAllKnown = false;
      continue;
    }
    const BackupFolderPlan& before = found->second;
    folder.localPath = before.localPath;
    folder.localMountPoint = before.localMountPoint;
    folder.diskIdentifier = before.diskIdentifier;
    folder.relativePath = before.relativePath;
  }
  plan.backupFolderPlanMountPointsAreInitialized = stored.backupFolderPlanMountPointsAreInitialized && areAllKnown;
}

void keepOwnFields(BackupPlan& plan, const BackupPlan& stored) {
  plan.planDbId = stored.planDbId;
  plan.isEncrypted = stored.isEncrypted;
  plan.storageLocationDbId = stored.storageLocationDbId;
  plan.creationDate = stored.creationDate;
  plan.updatedDate = stored.updatedDate;
  plan.lastBackedUp = stored.lastBackedUp;
  plan.backupSetIsInitialized = stored.backupSetIsInitialized;
  plan.createdAtProConsole = stored.createdAtProConsole;
  keepPlaces(plan, stored);
}

struct PlanSecrets {
  std::optional<std::string> encryptionKey;  // as the store has it
  std::optional<std::string> encryptionPassword, smtpPassword;

  Result<> store(KivServer& server, int64_t planDbId) const {
    const Secret key = Secret::proDerivedEncryptionKeyForBackupPlanDbId(planDbId);
    TRY(storeReceivedSecret(server.secrets, key, encryptionKey));
    // A key from before would take precedence over the new password.
    if (TRY(storeReceivedSecret(server.secrets, Secret::encryptionPasswordForBackupPlanDbId(planDbId),
                                encryptionPassword)))
      TRY(deleteSharedSecret(server.secrets, key));
    TRY(storeReceivedSecret(server.secrets, Secret::smtpPasswordForBackupPlanDbId(planDbId), smtpPassword));
    return {};
  }
};

Result<> applyBackupPlan(KivServer& server, Json object, const RSAKey& groupKey,
                         const std::optional<std::string>& groupUUID) {
  if (groupUUID) {
    const Json* const folders = json::object(object, "macBackupFolderPlansByUUID");
    object["backupFolderPlansByUUID"] = folders ? *folders : Json::object();
  }
  BackupPlan plan = BackupPlan::fromJSON(object);
  plan.managed = groupUUID.has_value();
  plan.proGroupUUID = groupUUID;
  // These UUIDs become names of directories.
  if (!BackupSetPaths::isBackupSetUUID(plan.planUUID)) return fail(kErrorDomain, -1, "invalid planUUID");
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    if (!BackupSetPaths::isBackupSetUUID(uuid)) return fail(kErrorDomain, -1, "invalid UUID of a backup folder");
    folder.backupFolderUUID = uuid;
    if (groupUUID) adaptMacFolder(folder);  // the service knows no Linux
  }

  PlanSecrets secrets;
  secrets.smtpPassword = TRY(receivedText(plan.emailReportJSON, "encryptedPassword", groupKey,
                                          "manage backup plan's SMTP password not a UTF-8 string"));
  plan.emailReportJSON.erase("encryptedPassword");
  if (plan.active && plan.isEncrypted) {
    if (const auto key = TRY(receivedSecret(object, "encryptedDerivedEncryptionKey", groupKey)))
      secrets.encryptionKey = encodeBase64(*key);
    else
      secrets.encryptionPassword = TRY(
          receivedText(object, "encryptedEncryptionPassword", groupKey, "proEncryptionPassword not a UTF-8 string"));
  }

  // The secrets go first: once it is saved, the plan may be due.
  const auto stored = backupPlanWithUUID(server, plan.planUUID);
  if (!stored && !stored.error().isNotFound()) return fail(stored.error());
  if (stored) {
    if (plan.active && plan.isEncrypted != stored->isEncrypted)
      return fail(kErrorDomain, -1, "a backup plan can't start or stop being encrypted");
    keepOwnFields(plan, *stored);
    TRY(secrets.store(server, *plan.planDbId));
    if (!json::equal(plan.toJSON(), stored->toJSON())) TRY(server.plans.saveBackupPlan(plan, ChangedBy::service));
  } else {
    const auto locationUUID = json::text(object, "storageLocationUUID");
    if (!locationUUID)
      return fail(kErrorDomain, -1, "missing storageLocationUUID in proserver updated local backup plan data");
    const auto locations = TRY(server.locations.allStorageLocations());
    const StorageLocation* const location = locationWithUUID(locations, locationUUID);
    if (!location) return fail(kErrorDomain, code::kNotFound, "storage location not found: " + *locationUUID);
    plan.storageLocationDbId = location->dbId;
    plan.backupSetIsInitialized = false;
    plan.createdAtProConsole = true;
    const auto store = [&](int64_t dbId) { return secrets.store(server, dbId); };
    TRY(server.plans.insertBackupPlan(plan, store, ChangedBy::service));
  }
  if (plan.active && plan.isEncrypted && !secrets.encryptionKey && !secrets.encryptionPassword)
    return fail(kErrorDomain, -1,
                "no encryptedDerivedEncryptionKey or encryptedEncryptionPassword given for encrypted backup plan " +
                    plan.planUUID);
  return {};
}

}  // namespace

Result<BackupPlan> backupPlanWithUUID(KivServer& server, const std::string& uuid) {
  auto plans = TRY(server.plans.allBackupPlans());
  std::erase_if(plans, [&](const BackupPlan& plan) { return plan.planUUID != uuid; });
  const auto found =
      std::ranges::max_element(plans, {}, [](const auto& plan) { return std::pair(plan.active, plan.updatedDate); });
  if (found == plans.end()) return fail(kErrorDomain, code::kNotFound, "backup plan not found: " + uuid);
  return std::move(*found);
}

Result<> deactivateManagedRecords(KivServer& server, const std::optional<std::string>& exceptOfGroup) {
  const auto mustGo = [&](const auto& record) {
    return record.active && record.managed && (!exceptOfGroup || record.proGroupUUID != exceptOfGroup);
  };
  Failures failures;
  for (BackupPlan& plan : TRY(server.plans.allBackupPlans())) {
    if (!mustGo(plan)) continue;
    LOG_INFO("deactivating backup plan {}, which its group has brought", plan.planUUID);
    plan.active = false;
    const auto saved = server.plans.saveBackupPlan(plan, ChangedBy::service);
    failures.add("backup plan " + plan.planUUID, saved ? Result<>() : fail(saved.error()));
  }
  for (StorageLocation& location : TRY(server.locations.allStorageLocations())) {
    if (!mustGo(location)) continue;
    const std::string uuid = location.uuid.value_or("");
    LOG_INFO("deactivating storage location {}, which its group has brought", uuid);
    location.active = false;
    const auto saved = server.locations.saveStorageLocation(location, ChangedBy::service);
    failures.add("storage location " + uuid, saved ? Result<>() : fail(saved.error()));
  }
  return failures.result();
}

Result<> applyReply(KivServer& server, const Json& reply, const RSAKey& groupKey,
                    const std::function<void()>& appPasswordDidChange) {
  const auto groupUUID = json::text(reply, "proGroupUUID");
  if (!groupUUID) return fail(kErrorDomain, -1, "missing proGroupUUID in sync response");
  Failures failures;
  failures.add("settingsManagedByGroup",
               server.settings.setSettingsManagedByGroup(json::truth(reply, "settingsManagedByGroup").value_or(false)));
  failures.add("other groups", deactivateManagedRecords(server, groupUUID));
  if (const Json* const settings = json::object(reply, "settings"))
    applySettings(server, *settings, groupKey, appPasswordDidChange, failures);

  const auto applyEach = [&](const char* key, const char* what, const char* uuidKey, auto& apply,
                             const std::optional<std::string>& group) {
    if (const Json* const objects = json::array(reply, key))
      for (const Json& object : *objects)
        failures.add(
            fmt::format("{} {}", what, json::text(object, uuidKey).value_or("")),
            object.is_object() ? apply(server, object, groupKey, group) : fail(kErrorDomain, -1, "not a JSON object"));
  };
  // Locations first: new plans name them.
  applyEach("updatedStorageLocations", "storage location", "uuid", applyStorageLocation, groupUUID);
  applyEach("updatedBackupPlans", "backup plan", "planUUID", applyBackupPlan, groupUUID);
  applyEach("updatedLocalStorageLocations", "storage location", "uuid", applyStorageLocation, std::nullopt);
  applyEach("updatedLocalBackupPlans", "backup plan", "planUUID", applyBackupPlan, std::nullopt);
  return failures.result();
}

}  // namespace kiv
