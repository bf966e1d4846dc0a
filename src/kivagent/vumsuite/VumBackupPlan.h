#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Json.h"
#include "core/net/NetworkInterface.h"

// The settings of the maker's other product, as it keeps them in JSON files below its application-support directory.
namespace kiv {

// Leaves out files by their names, or by the ends of their paths.
struct VumExclusion {
  static constexpr uint32_t kNameIs = 1, kNameContains = 2, kNameStartsWith = 3, kNameEndsWith = 4, kPathEndsWith = 5;

  uint32_t type = 0;
  std::string text;

  bool operator==(const VumExclusion&) const = default;
  bool matches(std::string_view filename, std::string_view path) const;
  std::string displayDescription() const;
};

struct VumBackupPlanVolume {
  std::string diskIdentifier;  // not in its JSON: it is the key there
  std::optional<std::string> name;
  std::optional<std::string> mountPoint;
  bool included = false;

  bool operator==(const VumBackupPlanVolume&) const = default;
};

struct VumNetworkShare {
  std::optional<std::string> path;  // "\\host\share"
  std::optional<std::string> username;
  std::optional<std::string> password;

  bool operator==(const VumNetworkShare&) const = default;
};

// plans/{uuid}/{uuid}.plan.json
struct VumBackupPlan {
  std::string uuid;
  std::optional<std::string> name;
  bool pauseOnBattery = false;
  bool preventSleep = false;
  uint64_t retentionMonths = 60;
  bool thinCommits = false;
  std::map<std::string, NetworkInterface> excludedNetworkInterfacesByBSDName;
  std::set<std::string> excludedWiFiNetworkNames;
  bool throttleEnabled = false;
  uint64_t throttleKBPS = 0;
  std::map<std::string, VumBackupPlanVolume> backupPlanVolumesByDiskIdentifier;
  bool includeNewVolumes = false;
  std::map<std::string, VumNetworkShare> networkSharesByDiskIdentifier;
  std::map<std::string, std::set<std::string>> slashedIgnoredRelativePathSetsByDiskIdentifier;  // all end with a slash
  std::vector<VumExclusion> exclusions;
  bool exclusionsAreDefaults = false;
  uint64_t parallelism = 3;

  bool operator==(const VumBackupPlan&) const = default;
  static VumBackupPlan fromJSON(const Json& json);
  static Result<VumBackupPlan> fromJSONFile(const std::string& path);
  Json toJSON() const;

  std::vector<VumBackupPlanVolume> volumesSortedByMountPoint() const;

  // --- For editing and display ---

  uint64_t threadCount() const;
  void deleteBackupPlanVolume(const std::string& diskIdentifier);
  void updateRootDiskIdentifier(const std::string& from, const std::string& to);
  void ignoreRelativePath(std::string_view relativePath, const std::string& diskIdentifier);
  void unignoreRelativePath(std::string_view relativePath, const std::string& diskIdentifier);
  enum class State { partlyIncluded = -1, excluded = 0, included = 1 };
  State stateForRelativePath(std::string_view relativePath, const std::string& diskIdentifier) const;
};

// One file of backup_plan_schedules/.
struct VumBackupPlanSchedule {
  static constexpr int32_t kManual = 1, kHourly = 2, kDaily = 3;

  std::optional<std::string> backupPlanUUID;
  std::optional<std::string> storeUUID;
  int32_t scheduleType = kHourly;
  int32_t hourOfDay = 0;  // for daily backups

  bool operator==(const VumBackupPlanSchedule&) const = default;
  static VumBackupPlanSchedule fromJSON(const Json& json);
  static Result<VumBackupPlanSchedule> fromJSONFile(const std::string& path);
  Json toJSON() const;
};

// app_config.json
struct VumAgentConfig {
  std::optional<std::string> accountEmailAddress;
  std::optional<std::string> bucketName;
  std::optional<std::string> accountUUID;
  std::optional<std::string> accessKeyId;
  int32_t logLevel = 3;

  bool operator==(const VumAgentConfig&) const = default;
  // Without a file, the defaults above.
  static Result<VumAgentConfig> load(const std::string& applicationSupportDir);
  Json toJSON() const;
};

}  // namespace kiv
