#include "kivagent/settings/KivAgentConfigFile.h"

#include <unistd.h>

#include <cstdio>

#include "core/io/Files.h"
#include "core/io/SystemCall.h"

namespace kiv {

KivAgentConfigFile::KivAgentConfigFile(const std::string& applicationSupportDir, const LocalKeyCryptor& cryptor,
                                       KivAgentConfigDelegate& delegate)
    : path_(applicationSupportDir + "/kivagentconfig.json"), cryptor_(cryptor), delegate_(delegate) {}

Result<KivAgentConfig> KivAgentConfigFile::load() const {
  const auto content = contentsOfFile(path_);
  if (!content && content.error().isNotFound())
    return fail(KivAgentConfig::errorDomain, code::kNotFound, path_ + " not found");
  if (!content) return fail(content.error());
  const Json json = TRY(json::parse(*content));
  return KivAgentConfig::fromJSON(json, cryptor_);
}

Result<bool> KivAgentConfigFile::change(const std::function<Result<>(KivAgentConfig&)>& change) {
  // `change` may ask for this key. Deriving it under the lock would hold up all others.
  KivAgentConfig::defaultDerivedAppPassword();
  KivAgentConfig config;
  {
    std::lock_guard lock(mutex_);
    const KivAgentConfig before = TRY(load());
    config = before;
    TRY(change(config));
    if (config == before) return false;
    TRY(save(config));
  }
  delegate_.kivAgentConfigDidChange(config);
  return true;
}

Result<KivAgentConfig> KivAgentConfigFile::writeDefaults() {
  const KivAgentConfig defaults;
  {
    std::lock_guard lock(mutex_);
    const std::string aside = path_ + ".unreadable";
    if (::rename(path_.c_str(), aside.c_str()) != 0 && errno != ENOENT)
      return callFailed("rename", path_, fmt::format("failed to rename {} to {}", path_, aside));
    TRY(save(defaults));
  }
  delegate_.kivAgentConfigDidChange(defaults);
  return defaults;
}

Result<> KivAgentConfigFile::save(const KivAgentConfig& config) const {
  const Json document = TRY(config.toJSON(cryptor_));
  TRY(ensureParentPathExists(path_, Owner{::geteuid(), ::getegid()}));
  LOG_DEBUG("saving application config file {}", path_);
  return writeAtomically(path_, bytesOf(json::writeIndented(document)), 0600);
}

}  // namespace kiv
