#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/Json.h"
#include "core/base/Settings.h"
#include "platform/AppVersion.h"

namespace kiv {

// "app_info.json": which versions of the agent have run backups here, and since when. One thread at a time; of two that
// save at once, the later one wins.
class AppInfo final {
 public:
  static constexpr std::string_view errorDomain = "AppInfoErrorDomain";

  static Result<AppInfo> load(const std::string& applicationSupportDir);  // empty when there is no file yet

  Result<std::optional<AppVersion>> currentAppVersion() const;  // at the last update
  Result<std::vector<AppVersion>> allAppVersions() const;       // oldest first
  // Records the version and saves, if it is a new one.
  Result<> updateAppVersion(std::string_view version = settings::kVersion);

 private:
  AppInfo(std::string path, Json json) : path_(std::move(path)), json_(std::move(json)) {}

  std::string path_;
  Json json_;
};

}  // namespace kiv
