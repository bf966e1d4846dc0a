#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/server/Adoption.h"
#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/Kiv5Folders.h"
#include "kivagent/server/Kiv5SettingsImporter.h"
#include "kivagent/server/VumsuiteImporter.h"

namespace kiv {

static Kiv5BucketRequest bucketRequest(const Json& parameters) {
  return {.storageLocationDbId = integer(parameters, "storageLocationId"),
          .computerUUID = text(parameters, "planUUID"),
          .bucketUUID = json::text(parameters, "bucketUUID").value_or(""),
          .encryptionPassword = json::text(parameters, "encryptionPassword")};
}

Result<Json> RequestHandlers::carryOutEarlier(Route route, const Json& parameters) {
  Kiv5Backups& backups = server_.kiv5Backups;
  switch (route) {
    case Route::kiv5Buckets:
      return backups.buckets(bucketRequest(parameters));
    case Route::kiv5Commits:
      return backups.commits(bucketRequest(parameters), json::text(parameters, "startCommitSHA1"), limit(parameters));
    case Route::kiv5Tree:
      return backups.tree(bucketRequest(parameters), BlobKey::fromJSON(parameters.at("blobKey")));
    case Route::startCachingTreeIndexes:
      return reply(backups.startCachingTreeIndexes(bucketRequest(parameters)));
    case Route::treeIndexCachingStatus:
      return backups.treeIndexCachingStatus(bucketRequest(parameters));
    case Route::cancelTreeIndexCaching:
      backups.cancelTreeIndexCaching(bucketRequest(parameters));
      return Json();
    case Route::kiv5Restore:
      return reply(startKiv5RestoreJob(server_, parameters));

    // --- Taking over ---
    case Route::addKiv5Buckets:
      return reply(addKiv5Buckets(server_, integer(parameters, "planDbId")));
    case Route::revertBackupSetToKiv5:
      return reply(revertBackupSetToKiv5(server_, integer(parameters, "storageLocationId"),
                                         text(parameters, "backupSetUUID"),
                                         json::text(parameters, "encryptionPassword")));
    case Route::loadKiv5Settings:
      return importKiv5Settings(server_, parameters);
    case Route::convertVumsuite:
      return reply(convertVumsuite(server_));

    // --- Other groups ---
    case Route::login... Route::cancelSearch:
    case Route::volumes... Route::verifyAccountPassword:
      break;
  }
  return Json();
}

}  // namespace kiv
