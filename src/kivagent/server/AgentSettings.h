#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "agentapi/APIAuthenticator.h"
#include "kivagent/activity/KivServerDelegate.h"
#include "kivagent/settings/KivAgentConfigFile.h"
#include "kivagent/store/ChangedBy.h"
#include "online/ComputerIdentity.h"

namespace kiv {

// The agent's settings as clients change them, and the key of the local API: derived from the app password, or without
// one a random key that only administrators can read, from the file "clientkey". Any thread.
class AgentSettings final : private KivAgentConfigDelegate {
 public:
  AgentSettings(const std::string& applicationSupportDir, const LocalKeyCryptor& cryptor, ComputerIdentity& identity,
                KivServerDelegate& delegate);

  Result<KivAgentConfig> load() const { return file_.load(); }
  Result<Json> document() const;  // for clients: without passwords, and "appPasswordIsSet"
  // To be called at the start. Defaults take the place of missing or unreadable settings, but a file that can't be read
  // is still an error.
  Result<> loadOrWriteDefaults();
  Result<> ensureNoBuiltInDefaultAppKey();

  // An unchanged value saves nothing and tells nobody.
  Result<> setLogLevel(int32_t value, ChangedBy by = ChangedBy::user);
  Result<> setThrottleDiskIO(bool value, ChangedBy by = ChangedBy::user);
  Result<> setHideMenubarIcon(bool value, ChangedBy by = ChangedBy::user);
  Result<> setAnimateMenubarIcon(bool value, ChangedBy by = ChangedBy::user);
  Result<> setSuppressAllUserNotifications(bool value, ChangedBy by);
  Result<> setSendCrashReports(bool value, ChangedBy by = ChangedBy::user);
  Result<> setAutoUpdate(bool value, ChangedBy by = ChangedBy::user);
  Result<> setSettingsManagedByGroup(bool value);

  // An empty text removes the password. Returns whether clients must log in again.
  Result<bool> setAppPassword(const std::string& newPassword, ChangedBy by = ChangedBy::user);

  // Returns the settings, which have to be sent to the management service if they have the mark syncNeeded. The mark is
  // removed in the same step, so that no later change goes unnoticed.
  Result<KivAgentConfig> takeSyncNeeded();
  Result<> setSyncNeeded();

  // Every request needs this object, so it is kept until the key changes.
  Result<std::shared_ptr<const APIAuthenticator>> apiAuthenticator();

 private:
  void kivAgentConfigDidChange(const KivAgentConfig& config) override;
  template <class T>
  Result<> set(T KivAgentConfig::*field, T value, ChangedBy by, const std::function<void()>& didChange = {});
  Result<> useNewAdminKey(KivAgentConfig& config);
  void keepAppPassword(KivAgentConfig& config, const std::string& password);
  void setAuthenticator(std::shared_ptr<const APIAuthenticator> authenticator);

  const std::string clientKeyPath_;
  ComputerIdentity& identity_;
  KivServerDelegate& delegate_;
  KivAgentConfigFile file_;
  std::mutex keyMutex_;  // held while password and key file change
  std::mutex mutex_;     // guards authenticator_
  std::shared_ptr<const APIAuthenticator> authenticator_;
};

}  // namespace kiv
