#include "model/BackupPlan.h"

#include <fmt/format.h>

#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"

namespace kiv {

namespace {

void fields(auto& plan, auto&& visit) {
  visit("active", plan.active);
  visit("managed", plan.managed);
  visit("proGroupUUID", plan.proGroupUUID);
  visit("version", plan.version);
  visit("id", plan.planDbId);
  visit("creationTime", plan.creationDate);
  visit("updateTime", plan.updatedDate);
  visit("storageLocationId", plan.storageLocationDbId);
  visit("isEncrypted", plan.isEncrypted);
  visit("scheduleJSON", plan.scheduleJSON);
  visit("retainAll", plan.retainAll);
  visit("retainHours", plan.retainHours);
  visit("retainDays", plan.retainDays);
  visit("retainWeeks", plan.retainWeeks);
  visit("retainMonths", plan.retainMonths);
  visit("useAPFSSnapshots", plan.useAPFSSnapshots);
  visit("keepDeletedFiles", plan.keepDeletedFiles);
  visit("wakeForBackup", plan.wakeForBackup);
  visit("preventSleep", plan.preventSleep);
  visit("notifyOnError", plan.notifyOnError);
  visit("notifyOnSuccess", plan.notifyOnSuccess);
  visit("transferRateJSON", plan.transferRateJSON);
  visit("includeNetworkInterfaces", plan.includeNetworkInterfaces);
  visit("includeWiFiNetworks", plan.includeWiFiNetworks);
  visit("excludedWiFiNetworkNames", plan.excludedWiFiNetworkNames);
  visit("emailReportJSON", plan.emailReportJSON);
  visit("noBackupsAlertDays", plan.noBackupsAlertDays);
  visit("name", plan.name);
  visit("planUUID", plan.planUUID);
  visit("threadCount", plan.threadCount);
  visit("datalessFilesOption", plan.datalessFilesOption);
  visit("pauseOnBattery", plan.pauseOnBattery);
  visit("includeNewVolumes", plan.includeNewVolumes);
  visit("useBuzhash", plan.useBuzhash);
  visit("budgetGB", plan.budgetGB);
  visit("budgetDollars", plan.budgetDollars);
  visit("cpuUsage", plan.cpuUsage);
  visit("preflightScript", plan.preflightScript);
  visit("postflightScript", plan.postflightScript);
  visit("needsKiv5Buckets", plan.needsKiv5Buckets);
  visit("kiv5UseS3IA", plan.kiv5UseS3IA);
  visit("includeFileListInActivityLog", plan.includeFileListInActivityLog);
  visit("objectLockAvailable", plan.objectLockAvailable);
  visit("objectLockDays", plan.objectLockDays);
  visit("objectLockUpdateIntervalDays", plan.objectLockUpdateIntervalDays);
  visit("backupSetIsInitialized", plan.backupSetIsInitialized);
  visit("createdAtProConsole", plan.createdAtProConsole);
  visit("backupFolderPlanMountPointsAreInitialized", plan.backupFolderPlanMountPointsAreInitialized);
  visit("preventBackupOnConstrainedNetworks", plan.preventBackupOnConstrainedNetworks);
  visit("preventBackupOnExpensiveNetworks", plan.preventBackupOnExpensiveNetworks);
}

// Keys whose values may change without all files being read again.
constexpr const char* kNotCompared[] = {"includeNetworkInterfaces",
                                        "includeWiFiNetworks",
                                        "includeFileListInActivityLog",
                                        "objectLockAvailable",
                                        "objectLockDays",
                                        "objectLockUpdateIntervalDays",
                                        "lastBackedUp",
                                        "backupSetIsInitialized",
                                        "createdAtProConsole",
                                        "backupFolderPlanMountPointsAreInitialized",
                                        "preventBackupOnConstrainedNetworks",
                                        "preventBackupOnExpensiveNetworks"};

const Json kAllDays = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};

Json defaultScheduleJSON() {
  return {{"type", "Hourly"}, {"everyHours", 1}, {"minutesAfterHour", 0}, {"daysOfWeek", kAllDays}};
}

Json newPlanScheduleJSON(Form form) {
  Json schedule = defaultScheduleJSON();
  schedule.update({{"everyWeeks", 1},
                   {"dayOfWeek", "Mon"},
                   {"timeOfDay", "00:00"},
                   {"monthlyIndex", "first"},
                   {"dayOfMonth", "day"},
                   {"startWhenVolumeIsConnected", false}});
  if (form == Form::client) schedule["backUpAndValidate"] = true;
  return schedule;
}

Json defaultTransferRateJSON() {
  return {{"enabled", false},          {"maxKBPS", 100},          {"scheduleType", "Always"},
          {"startTimeOfDay", "08:00"}, {"endTimeOfDay", "17:00"}, {"daysOfWeek", kAllDays}};
}

}  // namespace

BackupPlan BackupPlan::fromJSON(const Json& json, Form form, std::string* misread) {
  BackupPlan plan;
  fields(plan, ReadDocument{json, misread});
  if (!plan.creationDate) plan.creationDate = Date();
  if (!plan.updatedDate) plan.updatedDate = Date();
  if (plan.scheduleJSON.is_null())
    plan.scheduleJSON = form == Form::agent ? defaultScheduleJSON() : newPlanScheduleJSON(form);
  if (plan.transferRateJSON.is_null()) plan.transferRateJSON = defaultTransferRateJSON();
  if (plan.emailReportJSON.is_null()) plan.emailReportJSON = {{"when", "never"}};
  plan.emailReportJSON.erase("password");  // misplaced here, where it would be stored with every backup
  // 0 means no limit: no set could keep to a budget of nothing, and all its history would be removed.
  const auto resetUnlessPositive = [](auto&... limits) { ((limits <= 0 ? limits.reset() : void()), ...); };
  resetUnlessPositive(plan.budgetGB, plan.budgetDollars, plan.objectLockDays, plan.noBackupsAlertDays);

  const auto replaceNull = [&](const char* key, auto& field, int value) {
    if (!json.contains(key) || !json[key].is_null()) return;
    LOG_WARN("{} was NSNull", key);
    field = value;
  };
  replaceNull("threadCount", plan.threadCount, 5);
  replaceNull("datalessFilesOption", plan.datalessFilesOption, kReportDatalessFiles);
  replaceNull("cpuUsage", plan.cpuUsage, 50);

  const ReadDocument read{json, misread};
  const Json* interfaces = json::array(json, "excludedNetworkInterfaces");
  read.check("excludedNetworkInterfaces", interfaces && std::ranges::all_of(*interfaces, &Json::is_object));
  if (interfaces)
    for (const Json& entry : *interfaces) plan.excludedNetworkInterfaces.insert(NetworkInterface::fromJSON(entry));
  Json folders;
  read("backupFolderPlansByUUID", folders);
  for (const auto& [uuid, folder] : folders.items()) {
    read.check("backupFolderPlansByUUID", folder.is_object() || folder.is_null());
    plan.backupFolderPlansByUUID.emplace(uuid, BackupFolderPlan::fromJSON(folder, misread));
  }
  plan.lastBackedUp = json::date(json, "lastBackedUp");
  plan.hasBeenRun = document::read<bool>(json, "hasBeenRun").value_or(false);
  plan.totalStoredBytes = document::read<int64_t>(json, "totalStoredBytes");
  return plan;
}

Result<BackupPlan> BackupPlan::fromRow(const Row& row) {
  if (!row.json) return fail("BackupPlanErrorDomain", -1, fmt::format("nil json for backup plan {}", row.id));
  auto plan = fromJSON(TRY(json::parse(*row.json)));
  plan.active = row.active;
  plan.planDbId = row.id;
  plan.syncNeeded = row.syncNeeded;
  plan.lastBackedUp = row.lastBackedUp ? std::optional(dateFromSeconds(*row.lastBackedUp)) : std::nullopt;
  return plan;
}

Json BackupPlan::toJSON() const {
  Json json = {{"excludedNetworkInterfaces", Json::array()}, {"backupFolderPlansByUUID", Json::object()}};
  fields(*this, WriteDocument{json});
  for (const auto& interface : excludedNetworkInterfaces)
    json["excludedNetworkInterfaces"].push_back(interface.toJSON());
  for (const auto& [uuid, folder] : backupFolderPlansByUUID) json["backupFolderPlansByUUID"][uuid] = folder.toJSON();
  if (lastBackedUp) json["lastBackedUp"] = secondsSince1970(*lastBackedUp);
  return json;
}

BackupPlan BackupPlan::withDefaults(Form form) {
  BackupPlan plan;
  plan.active = true;
  plan.version = 2;
  plan.creationDate = plan.updatedDate = now();
  plan.scheduleJSON = newPlanScheduleJSON(form);
  plan.retainAll = true;
  plan.retainHours = 24;
  plan.retainDays = 30;
  plan.retainWeeks = 52;
  plan.retainMonths = 60;
  plan.useAPFSSnapshots = true;
  plan.notifyOnError = true;
  plan.transferRateJSON = defaultTransferRateJSON();
  plan.emailReportJSON = {{"when", "never"},
                          {"type", kEmailThroughService},
                          {"port", 587},
                          {"connectionSecurity", "none"},
                          {"authenticationType", "none"}};
  plan.noBackupsAlertDays = 5;
  plan.name = "Backup Plan";
  if (form == Form::client) plan.planUUID = stringWithRandomUUID();
  plan.threadCount = 2;
  plan.cpuUsage = 25;
  plan.objectLockUpdateIntervalDays = 30;
  auto folder = BackupFolderPlan::allDrivesDefault();
  plan.backupFolderPlansByUUID.emplace(folder.backupFolderUUID, std::move(folder));
  return plan;
}

bool BackupPlan::isEqualToBackupPlan(const BackupPlan& other, Form form) const {
  Json mine = toJSON(), theirs = other.toJSON();
  if (form == Form::agent)
    for (const char* key : kNotCompared) mine.erase(key), theirs.erase(key);
  if (json::equal(mine, theirs)) return true;
  for (const auto& [key, value] : mine.items())
    if (!theirs.contains(key) || !json::equal(value, theirs[key])) LOG_DEBUG("BackupPlan.{} not equal", key);
  return false;
}

}  // namespace kiv
