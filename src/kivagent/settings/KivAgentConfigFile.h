#pragma once

#include <functional>
#include <mutex>

#include "kivagent/settings/KivAgentConfig.h"

namespace kiv {

class KivAgentConfigDelegate {
 public:
  virtual ~KivAgentConfigDelegate() = default;
  virtual void kivAgentConfigDidChange(const KivAgentConfig& config) = 0;  // on the thread that changed the settings
};

// The file of the agent's settings, "kivagentconfig.json". One object for the whole agent, made at its start; any
// thread may use it.
class KivAgentConfigFile final {
 public:
  KivAgentConfigFile(const std::string& applicationSupportDir, const LocalKeyCryptor& cryptor,
                     KivAgentConfigDelegate& delegate);

  Result<KivAgentConfig> load() const;  // -2 when there is no file

  // The only way to change settings: loads them, lets the function change them, and saves them if it did. No other
  // change can come between. Answers whether anything changed.
  Result<bool> change(const std::function<Result<>(KivAgentConfig&)>& change);

  // For a start without usable settings. A file that can't be read is kept as "kivagentconfig.json.unreadable".
  Result<KivAgentConfig> writeDefaults();

 private:
  Result<> save(const KivAgentConfig& config) const;

  const std::string path_;
  const LocalKeyCryptor& cryptor_;
  KivAgentConfigDelegate& delegate_;
  std::mutex mutex_;  // held from loading to saving
};

}  // namespace kiv
