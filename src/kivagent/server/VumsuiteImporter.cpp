#include "kivagent/server/VumsuiteImporter.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/Text.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "kivagent/server/Plans.h"
#include "kivagent/vumsuite/VumBackupPlan.h"
#include "kivagent/vumsuite/VumSecrets.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "VumsuiteImporterErrorDomain";
const Json kEveryDay = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};

Result<std::vector<std::string>> sortedNamesIn(const std::string& directory) {
  auto names = TRY(contentsOfDirectory(directory));
  std::ranges::sort(names);
  return names;
}

Result<VumBackupPlan> readPlan(const std::string& directory) {
  for (const std::string& uuid : TRY(sortedNamesIn(directory + "/plans"))) {
    auto plan = VumBackupPlan::fromJSONFile(fmt::format("{}/plans/{}/{}.plan.json", directory, uuid, uuid));
    if (plan || !plan.error().isNotFound()) return plan;
  }
  return fail(kErrorDomain, -1, "No Vumsuite plan found");
}

Result<VumBackupPlanSchedule> readSchedule(const std::string& directory) {
  const std::string schedules = directory + "/backup_plan_schedules";
  const auto names = TRY(sortedNamesIn(schedules));
  if (names.empty()) return fail(kErrorDomain, -1, "No Vumsuite plan schedule found");
  return VumBackupPlanSchedule::fromJSONFile(schedules + "/" + names.front());
}

void setSchedule(BackupPlan& plan, const VumBackupPlanSchedule& schedule) {
  Json json = {{"everyHours", 1}, {"minutesAfterHour", 0}, {"daysOfWeek", kEveryDay}};
  switch (schedule.scheduleType) {
    case VumBackupPlanSchedule::kManual:
      json["type"] = "Manual";
      break;
    case VumBackupPlanSchedule::kHourly:
      json["type"] = "Hourly";
      break;
    case VumBackupPlanSchedule::kDaily:
      json["type"] = "Daily";
      json["timeOfDay"] = fmt::format("{:02}:00", std::clamp(schedule.hourOfDay, 0, 23));
      break;
    default:
      return;
  }
  plan.scheduleJSON = std::move(json);
}

void setRetention(BackupPlan& plan, const VumBackupPlan& old) {
  constexpr int64_t kForEver = 10'000'000;
  plan.retainAll = !old.thinCommits && old.retentionMonths == 0;
  plan.retainHours =
      old.thinCommits ? 24 : static_cast<int64_t>(std::min<uint64_t>(old.retentionMonths, kForEver)) * 30 * 24;
  plan.retainDays = old.thinCommits ? 30 : 0;
  plan.retainWeeks = old.thinCommits ? kForEver : 0;
  plan.retainMonths = 0;
}

void addFolder(BackupPlan& plan, BackupFolderPlan folder, const VumBackupPlan& old, const std::string& oldIdentifier) {
  folder.backupFolderUUID = stringWithRandomUUID();
  folder.blobStorageClass = "STANDARD";
  folder.relativePath = "/";
  const auto& ignored = old.slashedIgnoredRelativePathSetsByDiskIdentifier;
  auto paths = ignored.find(oldIdentifier);
  if (paths == ignored.end()) paths = ignored.find(folder.diskIdentifier.value_or(""));
  if (paths != ignored.end())
    std::ranges::transform(paths->second, std::back_inserter(folder.ignoredRelativePaths),
                           stringByDeletingTrailingSlash);
  for (const auto& [type, text] : old.exclusions) {
    constexpr const char* kPatterns[] = {"{}", "*{}*", "{}*", "*{}", "*{}"};
    if (type >= VumExclusion::kNameIs && type <= VumExclusion::kPathEndsWith)
      folder.wildcardExcludes.push_back(fmt::format(fmt::runtime(kPatterns[type - 1]), text));
  }
  plan.backupFolderPlansByUUID.emplace(folder.backupFolderUUID, folder);
}

Result<> addShares(KivServer& server, BackupPlan& plan, const VumBackupPlan& old) {
  for (const auto& [identifier, share] : old.networkSharesByDiskIdentifier) {
    std::string path = share.path.value_or("");
    std::ranges::replace(path, '\\', '/');
    const auto known = server.networkVolumes.existing(path);
    if (!known && !known.error().isNotFound()) return fail(known.error());
    if (!known)
      TRY(server.networkVolumes.save({.uncPath = path, .username = share.username, .password = share.password}));
    addFolder(plan,
              {.name = lastPathComponent(path), .localPath = path, .localMountPoint = path, .diskIdentifier = path},
              old, identifier);
  }
  return {};
}

Result<BackupPlan> createBackupPlan(KivServer& server, const std::string& directory) {
  const VumBackupPlan old = TRY(readPlan(directory));
  const VumBackupPlanSchedule schedule = TRY(readSchedule(directory));
  BackupPlan plan = BackupPlan::withDefaults();
  plan.planUUID = old.uuid;
  plan.name = "Vumsuite plan";
  setSchedule(plan, schedule);
  setRetention(plan, old);
  plan.pauseOnBattery = old.pauseOnBattery;
  plan.preventSleep = old.preventSleep;
  for (const auto& [name, interface] : old.excludedNetworkInterfacesByBSDName)
    plan.excludedNetworkInterfaces.insert(interface);
  plan.excludedWiFiNetworkNames = old.excludedWiFiNetworkNames;
  if (old.throttleEnabled)
    plan.transferRateJSON = {{"enabled", true},           {"maxKBPS", old.throttleKBPS}, {"scheduleType", "Always"},
                             {"startTimeOfDay", "08:00"}, {"endTimeOfDay", "17:00"},     {"daysOfWeek", kEveryDay}};
  if (old.parallelism >= 2) plan.threadCount = static_cast<int64_t>(old.parallelism);

  plan.backupFolderPlansByUUID.clear();
  for (const VumBackupPlanVolume& volume : old.volumesSortedByMountPoint()) {
    if (!volume.included) continue;
    addFolder(plan,
              {.name = volume.name,
               .localPath = volume.mountPoint,
               .localMountPoint = volume.mountPoint,
               .diskIdentifier = volume.diskIdentifier == "/" ? "ROOT" : volume.diskIdentifier},
              old, volume.diskIdentifier);
  }
  TRY(addShares(server, plan, old));
  return plan;
}

}  // namespace

Result<> convertVumsuite(KivServer& server) {
  const std::string& directory = server.constants.vumsuiteApplicationSupportDir;
  const VumSecrets secrets(directory);
  const std::string accountPassword = TRY(secrets.accountPassword());
  const auto password = secrets.encryptionPassword();
  // If the password can't be read, taking the account's password in its place would lock the user out.
  if (!password && !password.error().isNotFound()) return fail(password.error());
  const StorageLocation location = TRY(server.locations.kivPremiumStorageLocation());

  BackupPlan plan = TRY(createBackupPlan(server, directory));
  plan.storageLocationDbId = location.dbId;
  plan.isEncrypted = true;
  Json document = plan.toJSON();
  document["encryptionPassword"] = password.value_or(accountPassword);
  TRY(saveBackupPlan(server, document));
  return {};
}

}  // namespace kiv
