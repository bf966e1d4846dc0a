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

// Hands the agent what a user has set up in version 5, for storage locations and plans: the agent reads the files
// itself, but only the user gets at the passwords. Sends nothing unless all have been found. Answers {"errors": why a
// target has no plan}.
Result<Json> loadKiv5Settings(const KivAgentAPI& agent, const ReadKeychain& keychain,
                              const LocalUser& user = LocalUser::current());

}  // namespace kiv
