#pragma once

#include "kivagent/server/KivServer.h"

// How clients add and change storage locations. Any thread but the main queue.
namespace kiv {

// Lists it first: nothing is saved of a location that can't be used.
Result<StorageLocation> addStorageLocation(KivServer& server, std::string_view providerType, const Json& params);

// From now on the key that the server has is the right one.
Result<> acceptFingerprint(KivServer& server, int64_t storageLocationDbId);
Result<> updateStorageLocationCredentials(KivServer& server, const Json& params);
// After a change of the account, which has other files.
Result<> forgetListings(KivServer& server, int64_t storageLocationDbId);
// Of all its backup sets. Fails when a job is changing one.
Result<> clearStorageLocationCache(KivServer& server, int64_t storageLocationDbId);
// The listing at a path, for a client that lets its user choose a folder there.
Result<Json> itemsByNameAtStorageLocation(KivServer& server, int64_t storageLocationDbId,
                                          const std::string& relativePath);

// {"emailAddress"}: of the account that a new location with these parameters would have.
Result<Json> accountEmailAddressJSON(KivServer& server, std::string_view providerType, const Json& params);

// Those that the account sees: none, if it may not have any.
Result<Json> googleSharedDrivesJSON(KivServer& server, const std::string& emailAddress,
                                    const std::string& refreshToken);

Result<> deleteStorageLocation(KivServer& server, int64_t storageLocationDbId);
Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name);
// Whether a location at AWS is reached over IPv6 too.
Result<> setDualStackHostname(KivServer& server, int64_t storageLocationDbId, bool useDualStackHostname);
// {"password", "privateKeyPassphrase"}: those that are stored.
Result<Json> storageLocationSecretsJSON(KivServer& server, int64_t storageLocationDbId);
// {"isValid", "storageLocationError": why not}
Result<Json> oauthTokenIsValidJSON(KivServer& server, int64_t storageLocationDbId);
// Not while a plan or a storage location uses it.
Result<> removeNetworkVolume(KivServer& server, const std::string& uncPath);

}  // namespace kiv
