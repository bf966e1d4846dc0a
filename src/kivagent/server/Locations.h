#pragma once

#include "kivagent/server/KivServer.h"

// How clients add and change storage locations. Any thread but the main queue.
namespace kiv {

// Lists the location first, and saves nothing when it can't be used.
Result<StorageLocation> addStorageLocation(KivServer& server, std::string_view providerType, const Json& params);

// From now on, the server's present key counts as the right one.
Result<> acceptFingerprint(KivServer& server, int64_t storageLocationDbId);
Result<> updateStorageLocationCredentials(KivServer& server, const Json& params);
// To be called after a change of the account, since the new account has other files.
Result<> forgetListings(KivServer& server, int64_t storageLocationDbId);
// Clears the caches of all backup sets at the location. Fails when a job is changing one of them.
Result<> clearStorageLocationCache(KivServer& server, int64_t storageLocationDbId);
// The listing at a path, for a client that lets its user choose a folder there.
Result<Json> itemsByNameAtStorageLocation(KivServer& server, int64_t storageLocationDbId,
                                          const std::string& relativePath);

// {"emailAddress"}: that of the account that a new location with these parameters would have.
Result<Json> accountEmailAddressJSON(KivServer& server, std::string_view providerType, const Json& params);

// The shared drives that the account sees. An account that may have none gets an empty list.
Result<Json> googleSharedDrivesJSON(KivServer& server, const std::string& emailAddress,
                                    const std::string& refreshToken);

Result<> deleteStorageLocation(KivServer& server, int64_t storageLocationDbId);
Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name);
// Sets whether a location at AWS is reached over IPv6, too.
Result<> setDualStackHostname(KivServer& server, int64_t storageLocationDbId, bool useDualStackHostname);
// {"password", "privateKeyPassphrase"}: those that are stored.
Result<Json> storageLocationSecretsJSON(KivServer& server, int64_t storageLocationDbId);
// {"isValid", "storageLocationError": why not}
Result<Json> oauthTokenIsValidJSON(KivServer& server, int64_t storageLocationDbId);
// Refused while a plan or a storage location uses the share.
Result<> removeNetworkVolume(KivServer& server, const std::string& uncPath);

}  // namespace kiv
