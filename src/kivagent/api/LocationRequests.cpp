#include "core/base/Text.h"
#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/server/Locations.h"
#include "kivagent/server/OnlineService.h"
#include "storage/b2/B2Locations.h"
#include "storage/googlecloud/GoogleCloudLocations.h"
#include "storage/s3/S3Locations.h"

namespace kiv {

Result<Json> RequestHandlers::carryOutLocations(Route route, const Json& parameters) {
  switch (route) {
    case Route::allStorageLocations:
      return reply(server_.locations.allStorageLocations());
    case Route::addS3StorageLocation... Route::addFolderStorageLocation:
      if (const Provider& provider = Provider::addedBy(lastPathComponent(routeInfo(route).path));
          server_.registry.provider(provider.type))
        return reply(addStorageLocation(server_, provider.type, parameters));
      return unavailable("Storage locations of this type are");
    case Route::kivPremiumStoredSize:
      return kivPremiumStoredSize(server_, text(parameters, "planUUID"));
    case Route::b2Buckets:
      return b2Buckets(server_.cloud, parameters);
    case Route::googleSharedDrives:
      return googleSharedDrivesJSON(server_, text(parameters, "emailAddress"), text(parameters, "refreshToken"));
    case Route::accountEmailAddressForDropbox:
      return accountEmailAddressJSON(server_, "dropbox", {{"secret", text(parameters, "accessToken")}});
    case Route::s3BucketNames:
      return TRY(s3BucketNames(server_.cloud, parameters));
    case Route::setDualStackHostname:
      return reply(setDualStackHostname(server_, integer(parameters, "storageLocationId"),
                                        truth(parameters, "useDualStackHostname")));
    case Route::gcsBuckets:
      return googleCloudBuckets(server_.cloud, parameters);
    case Route::accountEmailAddressForMSGraph:
      return accountEmailAddressJSON(server_, "onedrive", {{"secret", text(parameters, "refreshToken")}});
    case Route::accountEmailAddressForPCloud:
      return accountEmailAddressJSON(
          server_, "pcloud", {{"secret", text(parameters, "accessToken")}, {"hostname", text(parameters, "hostname")}});
    case Route::oauthCode:
      return Json::object();
    case Route::updateStorageLocationName:
      return reply(renameStorageLocation(server_, integer(parameters, "storageLocationId"), text(parameters, "name")));
    case Route::updateStorageLocationCredentials:
      return reply(updateStorageLocationCredentials(server_, parameters));
    case Route::clearCacheForStorageLocation:
      return reply(clearStorageLocationCache(server_, integer(parameters, "storageLocationId")));
    case Route::deleteStorageLocation:
      return reply(deleteStorageLocation(server_, integer(parameters, "storageLocationId")));
    case Route::acceptFingerprint:
      return reply(acceptFingerprint(server_, integer(parameters, "storageLocationId")));
    case Route::objectLockEnabled: {
      const auto opened = TRY(server_.openLocation(integer(parameters, "storageLocationId")));
      return replyWith("objectLockEnabled", opened.slfs.isObjectLockEnabled());
    }
    case Route::storageLocationSecrets:
      return storageLocationSecretsJSON(server_, integer(parameters, "storageLocationId"));
    case Route::oauthTokenIsValid:
      return oauthTokenIsValidJSON(server_, integer(parameters, "storageLocationId"));
    case Route::itemsByNameAtStorageLocation:
      return itemsByNameAtStorageLocation(server_, integer(parameters, "storageLocationId"),
                                          text(parameters, "relativePath"));

    // --- Other groups ---
    case Route::login... Route::testEmailSettings:
    case Route::backupSummaries... Route::verifyAccountPassword:
      break;
  }
  return Json();
}

}  // namespace kiv
