#include "kivagent/settings/AppInfo.h"

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"

namespace kiv {

namespace {

constexpr std::string_view kCurrent = "app_version", kHistory = "app_version_history", kVersion = "version",
                           kInstallDate = "install_date";

Result<Json> readObject(const std::string& path) {
  const auto content = contentsOfFile(path);
  if (!content && content.error().isNotFound()) return Json::object();
  if (!content) return fail(content.error());
  Json json = TRY(json::parse(*content));
  if (!json.is_object()) return fail(AppInfo::errorDomain, -1, "not a JSON object");
  return json;
}

}  // namespace

Result<AppInfo> AppInfo::load(const std::string& applicationSupportDir) {
  std::string path = applicationSupportDir + "/app_info.json";
  auto json = readObject(path);
  if (!json) {
    LOG_ERROR("failed to read {}: {}", path, json.error());
    return fail(json.error());
  }
  return AppInfo(std::move(path), *std::move(json));
}

Result<std::optional<AppVersion>> AppInfo::currentAppVersion() const {
  const auto text = json::text(json_, kCurrent);
  if (!text) return std::nullopt;
  return AppVersion::fromString(*text);
}

Result<std::vector<AppVersion>> AppInfo::allAppVersions() const {
  std::vector<AppVersion> versions;
  if (const Json* history = json::array(json_, kHistory))
    for (const Json& entry : *history)
      versions.push_back(TRY(AppVersion::fromString(json::text(entry, kVersion).value_or(""))));
  return versions;
}

Result<> AppInfo::updateAppVersion(std::string_view version) {
  if (json::text(json_, kCurrent) == version) return {};
  json_[kCurrent] = version;
  Json& history = json_[kHistory];
  if (!history.is_array()) history = Json::array();
  history.push_back({{kVersion, version}, {kInstallDate, textFromDate(now(), "yyyy-MM-dd HH:mm:ss +0000")}});
  return writeAtomically(path_, bytesOf(json::writeIndented(json_)), 0644);
}

}  // namespace kiv
