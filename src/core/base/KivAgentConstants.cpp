#include "core/base/KivAgentConstants.h"

#include <charconv>
#include <cstdlib>
#include <filesystem>

#include "core/base/Program.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

std::string textFromEnvironment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// Absolute, because the programs change their working directory and start others.
std::string rootFromEnvironment() {
  const std::string value = textFromEnvironment("KIV_ROOT");
  if (value.empty()) return {};
  std::error_code error;
  const auto path = std::filesystem::absolute(value, error).lexically_normal();
  const auto root = stringByDeletingTrailingSlash(error ? value : path.string());
  return root == "/" ? "" : root;
}

int32_t portFromEnvironment(const char* name, int32_t standard) {
  const std::string text = textFromEnvironment(name);
  if (text.empty()) return standard;
  uint16_t port = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  if (error == std::errc() && end == text.data() + text.size() && port) return port;
  LOG_WARN("{} is not a port number: {}", name, text);
  return standard;
}

}  // namespace

KivAgentConstants::KivAgentConstants()
    : root(rootFromEnvironment()),
      agentLogsDir(root + "/Library/Logs/KivAgent"),
      applicationSupportDir(root + "/Library/Application Support/KivAgent"),
      uncMountsDir(applicationSupportDir + "UNC.noindex"),
      apfsSnapshotMountsDir(applicationSupportDir + "APFS.noindex"),
      backupLogsDir(applicationSupportDir + "/logs/backup"),
      restoreLogsDir(applicationSupportDir + "/logs/restore"),
      deleteLogsDir(applicationSupportDir + "/logs/delete"),
      downloadLogsDir(applicationSupportDir + "/logs/download"),
      vumsuiteApplicationSupportDir(root + "/Library/Application Support/Vumsuite"),
      agentRequestPort(portFromEnvironment("KIV_API_PORT", 49050)),
      webSocketPort(portFromEnvironment("KIV_PUSH_PORT", 49051)),
      cloudURLString(stringByDeletingTrailingSlash(textFromEnvironment("KIV_CLOUD_URL"))),
      appBundleIdentifier(kKivAgent.identifier) {}

const KivAgentConstants& KivAgentConstants::shared() {
  static const KivAgentConstants constants;
  return constants;
}

}  // namespace kiv
