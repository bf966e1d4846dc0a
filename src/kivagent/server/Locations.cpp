#include "kivagent/server/Locations.h"

#include <algorithm>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/index/BackupSetDB.h"
#include "backupset/read/CachedFile.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"
#include "core/io/Files.h"
#include "kivagent/server/Plans.h"
#include "model/S3Regions.h"
#include "storage/googledrive/GoogleDrive.h"
#include "storage/listing/CacheDatabase.h"

namespace kiv {
namespace {

// Changes a location, new or saved, as a request says. Values that it doesn't mention stay; an empty text removes a
// value.
Result<> describe(ItemFSRequest& request, const Json& params) {
  StorageLocation& location = request.location;
  for (const auto& [key, field] : {std::pair("username", &StorageLocation::username),
                                   {"privateKey", &StorageLocation::privateKeyPath},
                                   {"privateKeyPath", &StorageLocation::privateKeyPath},
                                   {"hostname", &StorageLocation::hostname},
                                   {"path", &StorageLocation::path}})
    if (const auto value = json::text(params, key)) location.*field = value->empty() ? std::nullopt : value;
  if (const auto port = json::integer(params, "port")) location.port = port;
  request.password = json::text(params, "password");
  request.privateKeyPassphrase = json::text(params, "privateKeyPassphrase");
  const auto* provider = request.services.registry.provider(location.providerType);
  return provider && provider->describe ? provider->describe(request, params) : Result<>();
}

Result<> saveSecret(KivServer& server, const Secret& secret, const std::optional<std::string>& value) {
  if (!value) return {};
  return value->empty() ? server.secrets.deleteExisting(secret) : server.secrets.save(secret, *value);
}

Result<> save(KivServer& server, ItemFSRequest& request) {
  StorageLocation& location = request.location;
  if (request.password) location.hasPassword = !request.password->empty();
  if (request.privateKeyPassphrase) location.hasPrivateKeyPassphrase = !request.privateKeyPassphrase->empty();
  location = TRY(server.locations.saveStorageLocation(location));
  TRY(saveSecret(server, Secret::passwordForStorageLocationDbId(*location.dbId), request.password));
  return saveSecret(server, Secret::privateKeyPassphraseForStorageLocationDbId(*location.dbId),
                    request.privateKeyPassphrase);
}

}  // namespace

Result<StorageLocation> addStorageLocation(KivServer& server, std::string_view providerType, const Json& params) {
  StorageLocation location{.active = true, .uuid = stringWithRandomUUID(), .providerType = std::string(providerType)};
  if (const auto name = json::text(params, "name").value_or(""); !name.empty()) location.name = name;
  const StorageLocationOptions options{.acceptsFingerprint = true};
  // Somebody waits for the answer: without an op delegate, failed requests are not repeated for minutes.
  ItemFSRequest request{location, server.storage, options, nullptr};
  TRY(describe(request, params));
  if (!location.name) location.name = location.hostname;

  const auto slfs = TRY(StorageLocationFS::open(request));  // completes the path
  TRY(slfs.itemsByNameInDirectoryWithRelativePath("/", nullptr));
  if (const auto saved = save(server, request); !saved) {
    location.active = false;
    if (location.dbId)
      if (const auto removed = server.locations.saveStorageLocation(location); !removed)
        LOG_ERROR("{}", removed.error());
    return fail(saved.error());
  }
  return location;
}

Result<> acceptFingerprint(KivServer& server, int64_t storageLocationDbId) {
  auto location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  if (!location.provider().hasFingerprint) return failure("This storage location has no fingerprint.");
  TRY(StorageLocationFS::open(location, server.storage, &server.opDelegate(), {.acceptsFingerprint = true}));
  return {};
}

Result<> updateStorageLocationCredentials(KivServer& server, const Json& params) {
  auto location = TRY(server.locations.storageLocationWithDbId(json::integer(params, "storageLocationId").value_or(0)));
  if (!location.active) return failure("The storage location has been deleted.");
  const StorageLocationOptions options;
  ItemFSRequest request{location, server.storage, options, &server.opDelegate()};
  TRY(describe(request, params));
  TRY(save(server, request));
  // A run goes on with the location as it was at its start, even if it has only waited since.
  const auto plans = TRY(server.plans.activeBackupPlans());
  server.queue.runAndWait([&] {
    for (const BackupPlan& plan : plans)
      if (plan.storageLocationDbId == location.dbId) server.agent.backupPlanWasModified(plan);
  });
  return forgetListings(server, *location.dbId);
}

Result<> forgetListings(KivServer& server, int64_t storageLocationDbId) {
  server.itemIdCaches.forget(storageLocationDbId);
  server.itemDBs.forget(storageLocationDbId);
  return removeCacheDatabases(storageLocationDbId);
}

Result<> clearStorageLocationCache(KivServer& server, int64_t storageLocationDbId) {
  const auto opened = TRY(server.openLocation(storageLocationDbId));
  TRY(opened.slfs.clearItemIdCache());
  const auto backupSets = contentsOfDirectory(CachedFile::backupsCacheDirForStorageLocationDbId(storageLocationDbId));
  if (!backupSets && backupSets.error().isNotFound()) return {};
  if (!backupSets) return fail(backupSets.error());
  for (const std::string& backupSet : *backupSets) {
    if (!BackupSetPaths::isBackupSetUUID(backupSet)) continue;  // the directory of a set that is being deleted
    // The index of a set that a job is changing must stay.
    const auto lease = TRY(waitForBackupSet(server, storageLocationDbId, backupSet, std::chrono::seconds(0)));
    TRY(BackupSetDB::clearCache(CachedFile::cacheDirForStorageLocationDbId(storageLocationDbId, backupSet),
                                opened.location.providerType));
  }
  return {};
}

Result<Json> accountEmailAddressJSON(KivServer& server, std::string_view providerType, const Json& params) {
  StorageLocation location{.providerType = std::string(providerType)};
  const StorageLocationOptions options;
  ItemFSRequest request{location, server.storage, options, &server.opDelegate()};
  TRY(describe(request, params));
  Json object = Json::object();
  json::setIfPresent(object, "emailAddress", location.username);
  return object;
}

Result<Json> googleSharedDrivesJSON(KivServer& server, const std::string& emailAddress,
                                    const std::string& refreshToken) {
  const GoogleDrive drive(server.cloud, {}, {emailAddress, refreshToken});
  auto drives = drive.sharedDrives(nullptr);
  if (!drives && drives.error().code() == code::kRefused) return Json::array();
  return drives;
}

Result<> deleteStorageLocation(KivServer& server, int64_t storageLocationDbId) {
  TRY(server.locations.deleteStorageLocation(storageLocationDbId));
  return forgetListings(server, storageLocationDbId);
}

Result<Json> itemsByNameAtStorageLocation(KivServer& server, int64_t storageLocationDbId,
                                          const std::string& relativePath) {
  const auto opened = TRY(server.openLocation(storageLocationDbId, {.openingTime = {}}));
  const auto items = TRY(opened.slfs.itemsByNameInDirectoryWithRelativePath(relativePath, &server.opDelegate()));
  Json listing = Json::object();
  for (const auto& [name, item] : items) listing[name] = item.toJSON();
  return listing;
}

Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  location.name = name;
  TRY(server.locations.saveStorageLocation(location));
  return {};
}

Result<> setDualStackHostname(KivServer& server, int64_t storageLocationDbId, bool useDualStackHostname) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  const AWSRegion* const region = AWSRegion::regionWithHostname(location.hostname.value_or(""));
  if (!region) return failure("Only storage locations at AWS have a dual-stack address.");
  location.hostname = region->s3Hostname();
  if (useDualStackHostname) location.hostname->insert(3, "dualstack.");
  TRY(server.locations.saveStorageLocation(location));
  return {};
}

Result<Json> storageLocationSecretsJSON(KivServer& server, int64_t storageLocationDbId) {
  Json secrets = Json::object();
  for (const auto& [key, secret] :
       {std::pair("password", Secret::passwordForStorageLocationDbId(storageLocationDbId)),
        {"privateKeyPassphrase", Secret::privateKeyPassphraseForStorageLocationDbId(storageLocationDbId)}}) {
    const auto stored = server.secrets.load(secret);
    if (!stored && !stored.error().isNotFound()) return fail(stored.error());
    if (stored) secrets[key] = *stored;
  }
  return secrets;
}

Result<Json> oauthTokenIsValidJSON(KivServer& server, int64_t storageLocationDbId) {
  const auto [location, slfs] = TRY(server.openLocation(storageLocationDbId, {.openingTime = {}}));
  std::optional<Error> refusal;
  const bool isValid = TRY(slfs.oauthTokenIsValidAtPath(location.path.value_or("/"), refusal));
  Json object{{"isValid", isValid}};
  if (refusal) object["storageLocationError"] = refusal->toJSON();
  return object;
}

static Result<bool> isShareInUse(KivServer& server, const std::string& uncPath) {
  const auto plans = TRY(server.plans.activeBackupPlans());
  for (const BackupPlan& plan : plans)
    for (const auto& [uuid, folder] : plan.backupFolderPlansByUUID)
      if (folder.localMountPoint == uncPath) return true;
  const auto locations = TRY(server.locations.activeStorageLocations());
  return std::ranges::any_of(locations, [&](const StorageLocation& location) {
    return location.path.value_or("").starts_with(uncPath + ":");
  });
}

Result<> removeNetworkVolume(KivServer& server, const std::string& uncPath) {
  return server.networkVolumes.remove(uncPath, [&](const std::string& path) { return isShareInUse(server, path); });
}

}  // namespace kiv
