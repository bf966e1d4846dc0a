#pragma once

#include <optional>
#include <string>

#include "agentapi/APIAuthenticator.h"
#include "core/base/KivAgentConstants.h"

namespace kiv {

// Where clients find the agent, and the key they share with it.
//
// While no app password is set, the agent's key is a random one, which it keeps in a file for administrators only: 64
// bytes as Base64.
struct AgentAPIConstants {
  int32_t agentRequestPort = KivAgentConstants::shared().agentRequestPort;
  int32_t webSocketPort = KivAgentConstants::shared().webSocketPort;
  std::string clientKeyPath = KivAgentConstants::shared().applicationSupportDir + "/clientkey";

  std::optional<SecretBytes> readClientKey() const;
  bool clientKeyExistsButIsUnreadable() const;

  // For the default app password, the key is the one in the file, if that can be read.
  Result<APIAuthenticator> clientAPIAuthenticatorForAppPassword(std::string_view appPassword) const;
};

}  // namespace kiv
