#pragma once

#include <string>

#include "kivagent/management/ProSync.h"

namespace kiv {

// Puts this computer into a group of the management service, with a key that an administrator made there for scripts.
// What the group has for its computers comes with the next synchronisation. This computer is managed centrally from now
// on, even if it fails to join, because the service has to know it first.
Result<> setProGroup(KivServer& server, ProSync& sync, const std::string& scriptKeyId,
                     const std::string& scriptPrivateKeyPEM);

}  // namespace kiv
