#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/base/Json.h"
#include "core/base/Result.h"
#include "core/base/Settings.h"
#include "core/crypto/LocalKeyCryptor.h"
#include "core/crypto/SecretBytes.h"

namespace kiv {

// The agent's own settings, as opposed to those of a plan. A value: KivAgentConfigFile keeps it.
struct KivAgentConfig {
  static constexpr std::string_view errorDomain = "KivAgentConfigErrorDomain";

  int32_t logLevel = 3;
  std::optional<std::string> appPassword = std::string(settings::kDefaultAppPassword);
  std::optional<SecretBytes> derivedAppPassword;  // the key of the local API: 64 bytes
  bool usingAdminKey = false;                     // the key is random, and administrators can read it from a file
  bool throttleDiskIO = false;
  double cpuUsageFactor = 0.9;
  bool hideMenubarIcon = false;
  bool animateMenubarIcon = true;
  bool sendCrashReports = true;
  bool autoUpdate = true;
  bool suppressAllUserNotifications = false;
  bool settingsManagedByGroup = false;
  bool syncNeeded = true;  // the management service doesn't know these settings yet

  // In the document, password and key are encrypted for this computer.
  static Result<KivAgentConfig> fromJSON(const Json& json, const LocalKeyCryptor& cryptor);
  Result<Json> toJSON(const LocalKeyCryptor& cryptor) const;
  Json publicJSON() const;  // without password and key

  // The key of the built-in app password. The first call derives it, which takes a tenth of a second.
  static const std::optional<SecretBytes>& defaultDerivedAppPassword();
  bool usesBuiltInDefaultAppPassword() const;
  bool appPasswordIsSet() const { return !usingAdminKey && !usesBuiltInDefaultAppPassword(); }

  bool operator==(const KivAgentConfig&) const = default;
};

}  // namespace kiv
