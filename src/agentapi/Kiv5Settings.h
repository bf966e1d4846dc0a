#pragma once

#include <functional>

#include "agentapi/KivAgentAPI.h"

namespace kiv {

// The password that a user's keychain has under a label and an account; -2 when there is none.
using ReadKeychain = std::function<Result<std::string>(const std::string& label, const std::string& account)>;

struct LocalUser {
  std::string username, homeDirectory;
  static LocalUser current();  // whoever runs this process
};

// Makes the agent take over a user's storage locations and plans of version 5. The agent reads their files itself, but
// only the user can read the passwords in the keychain, which are sent along. Sends nothing when one of them can't be
// read. Returns {"errors": why a target has no plan}.
Result<Json> loadKiv5Settings(const KivAgentAPI& agent, const ReadKeychain& keychain,
                              const LocalUser& user = LocalUser::current());

}  // namespace kiv
