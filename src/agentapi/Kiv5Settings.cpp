#include "agentapi/Kiv5Settings.h"

#include <fmt/format.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>

#include "core/base/Text.h"
#include "core/codec/PropertyList.h"
#include "core/http/URL.h"
#include "core/io/Files.h"

namespace kiv {
namespace {

Result<Json> readPlist(const std::string& path) {
  const Bytes content = TRY(contentsOfFile(path));
  return PropertyList::parse(content);
}

// Leaves the key out when the keychain has no such item.
Result<> addIfPresent(Json& object, const char* key, Result<std::string> password) {
  if (!password && password.error().code() != code::kNotFound) return fail(password.error());
  if (password) object[key] = *std::move(password);
  return {};
}

}  // namespace

LocalUser LocalUser::current() {
  const passwd* const user = ::getpwuid(::geteuid());
  return user ? LocalUser{user->pw_name, user->pw_dir} : LocalUser();
}

Result<Json> loadKiv5Settings(const KivAgentAPI& agent, const ReadKeychain& keychain, const LocalUser& user) {
  TRY(agent.requireSecretKey());
  const std::string directory = user.homeDirectory + "/Library/Kiv/config", targets = directory + "/targets";
  const Json config = TRY(readPlist(directory + "/app_config.plist"));
  const Json* const computerUUIDs = json::object(config, "computerUUIDsByTargetUUID");
  Json secrets = Json::object(), encryptionPasswords = Json::object();

  auto names = contentsOfDirectory(targets);
  if (!names && !names.error().isNotFound()) return fail(names.error());
  if (names) std::ranges::sort(*names);
  for (const std::string& name : names.value_or(std::vector<std::string>())) {
    constexpr std::string_view kExtension = ".target";
    if (!name.ends_with(kExtension)) continue;
    const std::string targetUUID = name.substr(0, name.size() - kExtension.size());
    Json& target = secrets[targetUUID] = Json::object();
    target["password"] = TRY(keychain("Kiv Target", targetUUID));
    TRY(addIfPresent(target, "passphrase", keychain("Kiv Passphrase", targetUUID)));

    const auto computerUUID = computerUUIDs ? json::text(*computerUUIDs, targetUUID) : std::nullopt;
    if (!computerUUID) continue;
    const Json about = TRY(readPlist(targets + "/" + name));
    const std::string path = percentDecoded(URL(json::text(about, "endpointDescription").value_or("")).path);
    encryptionPasswords[*computerUUID] =
        TRY(keychain(fmt::format("Kiv Encryption:{}:{}", lastPathComponent(path), *computerUUID), *computerUUID));
  }

  APICall call{Route::loadKiv5Settings,
               {{"username", user.username},
                {"homeDirectory", user.homeDirectory},
                {"secretsByTargetUUID", std::move(secrets)},
                {"encryptionPasswordsByComputerUUID", std::move(encryptionPasswords)}}};
  TRY(addIfPresent(call.parameters, "smtpPassword", keychain("Kiv Email", "Kiv")));
  return agent.executeJSON(call);
}

}  // namespace kiv
