#include "kivagent/server/AgentSettings.h"

#include <sys/stat.h>
#include <unistd.h>

#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "kivagent/server/Administrators.h"
#include "platform/ProcessPriority.h"

namespace kiv {
namespace {

// Administrators read the key as members of their group; without root's rights the agent is one user's own.
struct KeyFileAccess {
  std::optional<Owner> owner;
  mode_t mode = 0600;
};
KeyFileAccess keyFileAccess() {
  if (::geteuid() != 0) return {};
  return {Owner{0, administratorsGroup()}, 0640};
}

Result<> writeClientKey(const std::string& path, ByteView key) {
  TRY(ensureParentPathExists(path, Owner{::getuid(), ::getgid()}));
  const auto [owner, mode] = keyFileAccess();
  return writeAtomically(path, bytesOf(encodeBase64(key)), mode, owner);
}

void applyDiskIOPolicy(bool isThrottled) {
  if (ProcessPriority::setDiskIOThrottled(isThrottled))
    LOG_INFO("set disk I/O policy to '{}'", isThrottled ? "throttle" : "default");
}

bool clientKeyMatches(const std::string& path, ByteView key) {
  struct stat status {};
  if (::lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  const auto [owner, mode] = keyFileAccess();
  if ((status.st_mode & 07777) != mode) return false;
  if (owner && (status.st_uid != owner->uid || status.st_gid != owner->gid)) return false;
  const auto content = contentsOfFile(path);
  return content && textOf(*content) == encodeBase64(key);
}

void removeClientKey(const std::string& path) {
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) LOG_ERROR("failed to delete {}: {}", path, ::strerror(errno));
}

}  // namespace

AgentSettings::AgentSettings(const std::string& applicationSupportDir, const LocalKeyCryptor& cryptor,
                             ComputerIdentity& identity, KivServerDelegate& delegate)
    : clientKeyPath_(applicationSupportDir + "/clientkey"),
      identity_(identity),
      delegate_(delegate),
      file_(applicationSupportDir, cryptor, *this) {}

void AgentSettings::kivAgentConfigDidChange(const KivAgentConfig& config) {
  delegate_.kivAgentConfigDidChange(config.publicJSON());
}

Result<Json> AgentSettings::document() const {
  const KivAgentConfig config = TRY(load());
  Json document = config.publicJSON();
  document["appPasswordIsSet"] = config.appPasswordIsSet();
  return document;
}

Result<> AgentSettings::loadOrWriteDefaults() {
  std::optional<Error> unreadable;
  auto config = load();
  if (!config) {
    if (!config.error().isNotFound()) {
      LOG_ERROR("failed to load KivAgentConfig from file: {}", config.error());
      unreadable = config.error();
    }
    config = file_.writeDefaults();
    if (!config) {
      LOG_ERROR("failed to save KivAgentConfig to file: {}", config.error());
      return fail(config.error());
    }
  }
  ZoLog::shared().setZoLogLevel(config->logLevel);
  if (config->throttleDiskIO) applyDiskIOPolicy(true);
  if (unreadable) return fail(*std::move(unreadable));
  return {};
}

// --- Single settings ---

template <class T>
Result<> AgentSettings::set(T KivAgentConfig::*field, T value, ChangedBy by, const std::function<void()>& didChange) {
  const bool changed = TRY(file_.change([&](KivAgentConfig& config) -> Result<> {
    if (config.*field == value) return {};
    config.*field = value;
    config.syncNeeded |= by == ChangedBy::user;
    return {};
  }));
  if (changed && didChange) didChange();
  return {};
}

Result<> AgentSettings::setLogLevel(int32_t value, ChangedBy by) {
  return set(&KivAgentConfig::logLevel, value, by, [&] {
    ZoLog::shared().setZoLogLevel(value);
    delegate_.kivServerLogLevelDidChange(value);
  });
}

Result<> AgentSettings::setThrottleDiskIO(bool value, ChangedBy by) {
  return set(&KivAgentConfig::throttleDiskIO, value, by, [&] { applyDiskIOPolicy(value); });
}

Result<> AgentSettings::setHideMenubarIcon(bool value, ChangedBy by) {
  return set(&KivAgentConfig::hideMenubarIcon, value, by, [&] { delegate_.kivServerHideMenubarIconDidChange(value); });
}

Result<> AgentSettings::setAnimateMenubarIcon(bool value, ChangedBy by) {
  return set(&KivAgentConfig::animateMenubarIcon, value, by,
             [&] { delegate_.kivServerAnimateMenubarIconDidChange(value); });
}

Result<> AgentSettings::setSuppressAllUserNotifications(bool value, ChangedBy by) {
  return set(&KivAgentConfig::suppressAllUserNotifications, value, by,
             [&] { delegate_.kivServerSuppressAllUserNotificationsDidChange(value); });
}

Result<> AgentSettings::setSendCrashReports(bool value, ChangedBy by) {
  return set(&KivAgentConfig::sendCrashReports, value, by);
}

Result<> AgentSettings::setAutoUpdate(bool value, ChangedBy by) {
  return set(&KivAgentConfig::autoUpdate, value, by);
}

Result<> AgentSettings::setSettingsManagedByGroup(bool value) {
  return set(&KivAgentConfig::settingsManagedByGroup, value, ChangedBy::service);
}

// --- What the management service hears ---

Result<KivAgentConfig> AgentSettings::takeSyncNeeded() {
  KivAgentConfig before;
  TRY(file_.change([&](KivAgentConfig& config) -> Result<> {
    before = config;
    config.syncNeeded = false;
    return {};
  }));
  return before;
}

Result<> AgentSettings::setSyncNeeded() {
  return set(&KivAgentConfig::syncNeeded, true, ChangedBy::user);
}

// --- The key of the local API ---

Result<> AgentSettings::useNewAdminKey(KivAgentConfig& config) {
  SecretBytes key(64);
  fillWithRandomBytes(key);
  // The file is written first. If the settings can't be saved then, the next start writes their old key to the file
  // again.
  TRY(writeClientKey(clientKeyPath_, key));
  config.appPassword.reset();
  config.derivedAppPassword = std::move(key);
  config.usingAdminKey = true;
  LOG_INFO("no app password set; using a random agent key readable only by admins ({})", clientKeyPath_);
  return {};
}

Result<> AgentSettings::ensureNoBuiltInDefaultAppKey() {
  const std::lock_guard lock(keyMutex_);
  TRY(file_.change([&](KivAgentConfig& config) -> Result<> {
    if (config.usesBuiltInDefaultAppPassword()) {
      LOG_INFO("replacing the built-in default agent key");
      return useNewAdminKey(config);
    }
    if (!config.usingAdminKey) {
      removeClientKey(clientKeyPath_);
    } else if (!clientKeyMatches(clientKeyPath_, *config.derivedAppPassword)) {
      LOG_INFO("rewriting {}", clientKeyPath_);
      return writeClientKey(clientKeyPath_, *config.derivedAppPassword);
    }
    return {};
  }));
  return {};
}

Result<bool> AgentSettings::setAppPassword(const std::string& newPassword, ChangedBy by) {
  const std::lock_guard lock(keyMutex_);
  const bool hasPassword = !newPassword.empty() && newPassword != settings::kDefaultAppPassword;
  std::optional<SecretBytes> key;
  if (hasPassword) {
    // The management service sends the same password again and again, and deriving the key takes a tenth of a second.
    const KivAgentConfig current = TRY(load());
    if (current.appPassword == newPassword && current.derivedAppPassword && !current.usingAdminKey) return false;
    key = TRY(APIAuthenticator::withAppPassword(newPassword)).derivedAppPassword();
  }
  const bool changed = TRY(file_.change([&](KivAgentConfig& config) -> Result<> {
    if (hasPassword) {
      keepAppPassword(config, newPassword);
      config.derivedAppPassword = key;
      config.usingAdminKey = false;
    } else if (config.usingAdminKey && clientKeyMatches(clientKeyPath_, *config.derivedAppPassword)) {
      return {};
    } else {
      TRY(useNewAdminKey(config));
    }
    config.syncNeeded |= by == ChangedBy::user;
    return {};
  }));
  if (hasPassword) removeClientKey(clientKeyPath_);
  if (changed) setAuthenticator(nullptr);
  return changed;
}

// The key is enough for the local API. The management service wants to know the password itself.
void AgentSettings::keepAppPassword(KivAgentConfig& config, const std::string& password) {
  config.appPassword = identity_.isManaged() ? std::optional(password) : std::nullopt;
}

void AgentSettings::setAuthenticator(std::shared_ptr<const APIAuthenticator> authenticator) {
  const std::lock_guard lock(mutex_);
  authenticator_ = std::move(authenticator);
}

Result<std::shared_ptr<const APIAuthenticator>> AgentSettings::apiAuthenticator() {
  {
    const std::lock_guard lock(mutex_);
    if (authenticator_) return authenticator_;
  }
  // Settings of earlier releases hold a password without its key, or none at all.
  auto config = TRY(load());
  if (config.usesBuiltInDefaultAppPassword()) {
    TRY(ensureNoBuiltInDefaultAppKey());
    config = TRY(load());
  }
  const std::lock_guard lock(keyMutex_);
  TRY(file_.change([&](KivAgentConfig& current) -> Result<> {
    if (!current.derivedAppPassword) {
      LOG_INFO("derivedAppPassword was nil");
      current.derivedAppPassword = TRY(APIAuthenticator::withAppPassword(*current.appPassword)).derivedAppPassword();
      keepAppPassword(current, std::string(*current.appPassword));
    }
    config = current;
    return {};
  }));
  auto authenticator = std::make_shared<const APIAuthenticator>(
      TRY(APIAuthenticator::withDerivedAppPassword(*config.derivedAppPassword)));
  setAuthenticator(authenticator);
  return authenticator;
}

}  // namespace kiv
