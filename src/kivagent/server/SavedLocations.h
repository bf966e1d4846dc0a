#pragma once

#include "kivagent/server/KivServer.h"

// What clients do with the storage locations and network shares that are there. Any thread but the main queue.
namespace kiv {

Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name);
// {"password", "privateKeyPassphrase"}: those that are stored.
Result<Json> storageLocationSecretsJSON(KivServer& server, int64_t storageLocationDbId);
// {"isValid", "storageLocationError": why not}
Result<Json> oauthTokenIsValidJSON(KivServer& server, int64_t storageLocationDbId);
// Not while a plan or a storage location uses it.
Result<> removeNetworkVolume(KivServer& server, const std::string& uncPath);

}  // namespace kiv
