#include "kivagent/vumsuite/VumBackupPlan.h"

#include <algorithm>
#include <ranges>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "model/DocumentFields.h"

namespace kiv {

namespace {

void fields(auto& plan, auto&& visit) {
  visit("uuid", plan.uuid);
  visit("name", plan.name);
  visit("pauseOnBattery", plan.pauseOnBattery);
  visit("preventSleep", plan.preventSleep);
  visit("retentionMonths", plan.retentionMonths);
  visit("thinCommits", plan.thinCommits);
  visit("excludedWiFiNetworkNames", plan.excludedWiFiNetworkNames);
  visit("throttleEnabled", plan.throttleEnabled);
  visit("throttleKBPS", plan.throttleKBPS);
  visit("includeNewVolumes", plan.includeNewVolumes);
  visit("exclusionsAreDefaults", plan.exclusionsAreDefaults);
  visit("parallelism", plan.parallelism);
}

void exclusionFields(auto& exclusion, auto&& visit) {
  visit("type", exclusion.type);
  visit("text", exclusion.text);
}

void volumeFields(auto& volume, auto&& visit) {
  visit("name", volume.name);
  visit("mountPoint", volume.mountPoint);
  visit("included", volume.included);
}

void shareFields(auto& share, auto&& visit) {
  visit("path", share.path);
  visit("username", share.username);
  visit("password", share.password);
}

void scheduleFields(auto& schedule, auto&& visit) {
  visit("scheduleType", schedule.scheduleType);
  visit("hourOfDay", schedule.hourOfDay);
}

void configFields(auto& config, auto&& visit) {
  visit("accountEmailAddress", config.accountEmailAddress);
  visit("bucketName", config.bucketName);
  visit("accountUUID", config.accountUUID);
  visit("accessKeyId", config.accessKeyId);
  visit("logLevel", config.logLevel);
}

Result<Json> jsonInFile(const std::string& path) {
  const Bytes text = TRY(contentsOfFile(path));
  return json::parse(text);
}

// Calls back with each key and value of the object under a key, if there is one.
void forEachIn(const Json& json, std::string_view key, auto&& visit) {
  if (const Json* const object = json::object(json, key))
    for (const auto& [name, value] : object->items()) visit(name, value);
}

}  // namespace

// --- Reading and writing ---

VumBackupPlan VumBackupPlan::fromJSON(const Json& json) {
  VumBackupPlan plan;
  fields(plan, ReadDocument{json});
  if (const Json* const interfaces = json::array(json, "excludedNetworkInterfaces")) {
    for (const Json& entry : *interfaces) {
      auto interface = NetworkInterface::fromJSON(entry);
      plan.excludedNetworkInterfacesByBSDName.insert_or_assign(interface.bsdName, interface);
    }
  }
  forEachIn(json, "backupPlanVolumesByDiskIdentifier", [&](const std::string& disk, const Json& value) {
    auto& volume = plan.backupPlanVolumesByDiskIdentifier[disk];
    volume.diskIdentifier = disk;
    volumeFields(volume, ReadDocument{value});
  });
  forEachIn(json, "networkSharesByDiskIdentifier", [&](const std::string& disk, const Json& value) {
    shareFields(plan.networkSharesByDiskIdentifier[disk], ReadDocument{value});
  });
  const Json* const ignored = json::object(json, "slashedIgnoredRelativePathArraysByDiskIdentifier");
  forEachIn(json, "slashedIgnoredRelativePathArraysByDiskIdentifier", [&](const std::string& disk, const Json&) {
    ReadDocument{*ignored}(disk, plan.slashedIgnoredRelativePathSetsByDiskIdentifier[disk]);
  });
  if (const Json* const exclusions = json::array(json, "exclusions"))
    for (const Json& entry : *exclusions) exclusionFields(plan.exclusions.emplace_back(), ReadDocument{entry});
  return plan;
}

Result<VumBackupPlan> VumBackupPlan::fromJSONFile(const std::string& path) {
  const Json json = TRY(jsonInFile(path));
  return fromJSON(json);
}

Json VumBackupPlan::toJSON() const {
  Json json = {{"excludedNetworkInterfaces", Json::array()},
               {"backupPlanVolumesByDiskIdentifier", Json::object()},
               {"networkSharesByDiskIdentifier", Json::object()},
               {"slashedIgnoredRelativePathArraysByDiskIdentifier", slashedIgnoredRelativePathSetsByDiskIdentifier},
               {"exclusions", Json::array()}};
  fields(*this, WriteDocument{json});
  for (const auto& [name, interface] : excludedNetworkInterfacesByBSDName)
    json["excludedNetworkInterfaces"].push_back(interface.toJSON());
  for (const auto& [disk, volume] : backupPlanVolumesByDiskIdentifier)
    volumeFields(volume, WriteDocument{json["backupPlanVolumesByDiskIdentifier"][disk]});
  for (const auto& [disk, share] : networkSharesByDiskIdentifier)
    shareFields(share, WriteDocument{json["networkSharesByDiskIdentifier"][disk]});
  for (const VumExclusion& exclusion : exclusions)
    exclusionFields(exclusion, WriteDocument{json["exclusions"].emplace_back()});
  return json;
}

VumBackupPlanSchedule VumBackupPlanSchedule::fromJSON(const Json& json) {
  VumBackupPlanSchedule schedule{.backupPlanUUID = document::read<std::string>(json, "backupPlanUUID"),
                                 .storeUUID = document::read<std::string>(json, "storeUUID")};
  const Json* const object = json::object(json, "scheduleJSON");
  scheduleFields(schedule, ReadDocument{object ? *object : json});
  return schedule;
}

Result<VumBackupPlanSchedule> VumBackupPlanSchedule::fromJSONFile(const std::string& path) {
  const Json json = TRY(jsonInFile(path));
  return fromJSON(json);
}

Json VumBackupPlanSchedule::toJSON() const {
  Json json;
  json::setIfPresent(json, "backupPlanUUID", backupPlanUUID);
  json::setIfPresent(json, "storeUUID", storeUUID);
  scheduleFields(*this, WriteDocument{json["scheduleJSON"]});
  return json;
}

Result<VumAgentConfig> VumAgentConfig::load(const std::string& applicationSupportDir) {
  VumAgentConfig config;
  const auto json = jsonInFile(applicationSupportDir + "/app_config.json");
  if (!json && json.error().isNotFound()) return config;
  if (!json) return fail(json.error());
  configFields(config, ReadDocument{*json});
  return config;
}

Json VumAgentConfig::toJSON() const {
  Json json;
  configFields(*this, WriteDocument{json});
  return json;
}

std::vector<VumBackupPlanVolume> VumBackupPlan::volumesSortedByMountPoint() const {
  std::vector<VumBackupPlanVolume> volumes;
  std::ranges::copy(backupPlanVolumesByDiskIdentifier | std::views::values, std::back_inserter(volumes));
  std::ranges::stable_sort(volumes, {}, &VumBackupPlanVolume::mountPoint);
  return volumes;
}

// --- For editing and display ---

bool VumExclusion::matches(std::string_view filename, std::string_view path) const {
  switch (type) {
    case kNameIs:
      return filename == text;
    case kNameContains:
      return filename.contains(text);
    case kNameStartsWith:
      return filename.starts_with(text);
    case kNameEndsWith:
      return filename.ends_with(text);
    default:
      return type == kPathEndsWith && path.ends_with(text);
  }
}

std::string VumExclusion::displayDescription() const {
  constexpr std::string_view kPrefixes[] = {"name is", "name contains", "name starts with", "name ends with",
                                            "path ends with"};
  if (type < kNameIs || type > kPathEndsWith) return "Unknown";
  return fmt::format("File/folder {} {}", kPrefixes[type - 1], text);
}

uint64_t VumBackupPlan::threadCount() const {
  const uint64_t count = parallelism == 2 ? 2 : parallelism == 3 ? 4 : parallelism == 4 ? 7 : parallelism == 5 ? 15 : 1;
  return throttleEnabled ? std::clamp<uint64_t>(throttleKBPS / 100, 1, count) : count;
}

void VumBackupPlan::deleteBackupPlanVolume(const std::string& diskIdentifier) {
  backupPlanVolumesByDiskIdentifier.erase(diskIdentifier);
  slashedIgnoredRelativePathSetsByDiskIdentifier.erase(diskIdentifier);
}

void VumBackupPlan::updateRootDiskIdentifier(const std::string& from, const std::string& to) {
  LOG_INFO("updating backup plan's root disk identifier from {} to {}", from, to);
  const auto rename = [&](auto& map) {
    auto entry = map.extract(from);
    if (!entry) return;
    map.erase(to);
    entry.key() = to;
    map.insert(std::move(entry));
  };
  rename(backupPlanVolumesByDiskIdentifier);
  rename(networkSharesByDiskIdentifier);
  rename(slashedIgnoredRelativePathSetsByDiskIdentifier);
  if (const auto volume = backupPlanVolumesByDiskIdentifier.find(to); volume != backupPlanVolumesByDiskIdentifier.end())
    volume->second.diskIdentifier = to;
}

static bool isAtOrBelowOneOf(std::string_view path, const std::set<std::string>& directories) {
  return std::ranges::any_of(directories, [&](const auto& directory) { return isAtOrBelow(path, directory); });
}

void VumBackupPlan::ignoreRelativePath(std::string_view relativePath, const std::string& diskIdentifier) {
  const std::string path = slashed(relativePath);
  auto& paths = slashedIgnoredRelativePathSetsByDiskIdentifier[diskIdentifier];
  if (isAtOrBelowOneOf(path, paths)) return;
  unignoreRelativePath(relativePath, diskIdentifier);
  paths.insert(path);
}

void VumBackupPlan::unignoreRelativePath(std::string_view relativePath, const std::string& diskIdentifier) {
  const auto paths = slashedIgnoredRelativePathSetsByDiskIdentifier.find(diskIdentifier);
  if (paths != slashedIgnoredRelativePathSetsByDiskIdentifier.end())
    std::erase_if(paths->second, [&](const std::string& path) { return isAtOrBelow(path, relativePath); });
}

VumBackupPlan::State VumBackupPlan::stateForRelativePath(std::string_view relativePath,
                                                         const std::string& diskIdentifier) const {
  const auto paths = slashedIgnoredRelativePathSetsByDiskIdentifier.find(diskIdentifier);
  if (paths != slashedIgnoredRelativePathSetsByDiskIdentifier.end()) {
    if (isAtOrBelowOneOf(relativePath, paths->second)) return State::excluded;
    if (relativePath == "/") return paths->second.empty() ? State::included : State::partlyIncluded;
  }
  const std::string filename = lastPathComponent(relativePath);
  const bool isExcluded = std::ranges::any_of(
      exclusions, [&](const VumExclusion& exclusion) { return exclusion.matches(filename, relativePath); });
  return isExcluded ? State::excluded : State::included;
}

}  // namespace kiv
