#include "kivagent/server/SavedLocations.h"

#include <algorithm>

namespace kiv {

Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  location.name = name;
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
  const auto [location, slfs] = TRY(server.openLocation(storageLocationDbId));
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
