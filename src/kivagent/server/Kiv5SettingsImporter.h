#pragma once

#include "kivagent/server/KivServer.h"

namespace kiv {

// Makes storage locations and plans from what a user has set up in version 5. The request has "username",
// "homeDirectory", and the secrets, which version 5 kept in the user's keychain: "secretsByTargetUUID" (with "password"
// and perhaps "passphrase"), "encryptionPasswordsByComputerUUID" and "smtpPassword". Existing locations and plans are
// used again.
//
// Returns {"errors": why a target has no plan, one text for each}. Any thread but the main queue.
Result<Json> importKiv5Settings(KivServer& server, const Json& request);

}  // namespace kiv
