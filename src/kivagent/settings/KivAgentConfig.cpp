#include "kivagent/settings/KivAgentConfig.h"

#include "agentapi/APIAuthenticator.h"
#include "core/crypto/Encoding.h"
#include "model/DocumentFields.h"

namespace kiv {

namespace {

constexpr std::string_view kAppPassword = "appPassword", kDerivedAppPassword = "derivedAppPassword";

void plainFields(auto& config, auto&& visit) {
  visit("logLevel", config.logLevel);
  visit("usingAdminKey", config.usingAdminKey);
  visit("throttleDiskIO", config.throttleDiskIO);
  visit("cpuUsageFactor", config.cpuUsageFactor);
  visit("hideMenubarIcon", config.hideMenubarIcon);
  visit("animateMenubarIcon", config.animateMenubarIcon);
  visit("sendCrashReports", config.sendCrashReports);
  visit("autoUpdate", config.autoUpdate);
  visit("suppressAllUserNotifications", config.suppressAllUserNotifications);
  visit("settingsManagedByGroup", config.settingsManagedByGroup);
  visit("syncNeeded", config.syncNeeded);
}

Result<SecretBytes> storedKey(const std::string& text, const LocalKeyCryptor& cryptor) {
  const auto decrypted = cryptor.decrypt(text);
  SecretBytes key = secretBytes(decodeBase64(decrypted ? *decrypted : text));
  // Earlier releases kept the key in the clear.
  if (!decrypted && key.size() != 64) return fail(decrypted.error());
  return key;
}

// The settings are encrypted with other keys: somebody copied only a part of the agent's directory back.
std::unexpected<Error> foreignSettings(const Error& error) {
  return fail(error.errorWithModifiedDescription(
      "The app password in kivagentconfig.json can't be read with the localkeysv2.dat beside it. Copy both files back "
      "together, or restart the agent, which then goes on without an app password."));
}

}  // namespace

Result<KivAgentConfig> KivAgentConfig::fromJSON(const Json& json, const LocalKeyCryptor& cryptor) {
  KivAgentConfig config;
  config.logLevel = 0;  // unlike the other settings, this one has no default in a file that leaves it out
  plainFields(config, [&]<class T>(std::string_view key, T& field) {
    if (const auto value = document::read<T>(json, key)) field = *value;
  });
  if (config.cpuUsageFactor == 0) config.cpuUsageFactor = KivAgentConfig().cpuUsageFactor;
  if (const auto text = document::read<std::string>(json, kAppPassword)) {
    const auto password = cryptor.decrypt(*text);
    if (!password) return foreignSettings(password.error());
    config.appPassword = *password;
  }
  if (const auto text = document::read<std::string>(json, kDerivedAppPassword)) {
    auto key = storedKey(*text, cryptor);
    if (key)
      config.derivedAppPassword = *std::move(key);
    else if (!config.usingAdminKey)
      return foreignSettings(key.error());
  }
  // Without a whole key, the agent makes a new one at its start.
  if (config.derivedAppPassword && config.derivedAppPassword->size() != 64) config.derivedAppPassword.reset();
  if (config.usingAdminKey && !config.derivedAppPassword) {
    config.usingAdminKey = false;
    config.appPassword.reset();
  }
  return config;
}

Json KivAgentConfig::publicJSON() const {
  Json json;
  plainFields(*this, WriteDocument{json});
  return json;
}

Result<Json> KivAgentConfig::toJSON(const LocalKeyCryptor& cryptor) const {
  Json json = publicJSON();
  if (appPassword) json[kAppPassword] = TRY(cryptor.encrypt(*appPassword));
  if (derivedAppPassword) json[kDerivedAppPassword] = TRY(cryptor.encrypt(encodeBase64(*derivedAppPassword)));
  return json;
}

const std::optional<SecretBytes>& KivAgentConfig::defaultDerivedAppPassword() {
  static const auto key = []() -> std::optional<SecretBytes> {
    const auto authenticator = APIAuthenticator::withAppPassword();
    if (!authenticator) return std::nullopt;
    return authenticator->derivedAppPassword();
  }();
  return key;
}

bool KivAgentConfig::usesBuiltInDefaultAppPassword() const {
  if (usingAdminKey) return false;
  if (derivedAppPassword) return derivedAppPassword == defaultDerivedAppPassword();
  return !appPassword || *appPassword == settings::kDefaultAppPassword;
}

}  // namespace kiv
