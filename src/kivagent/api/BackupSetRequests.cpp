#include <malloc.h>

#include "kivagent/api/Replies.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/server/Adoption.h"
#include "kivagent/server/BackupSetJobs.h"
#include "kivagent/server/BackupSets.h"
#include "kivagent/server/ClientJSON.h"

namespace kiv {

static BackupRecordsRequest recordsRequest(const Json& parameters) {
  return {.storageLocationDbId = integer(parameters, "storageLocationId"),
          .backupSetUUID = text(parameters, "planUUID"),
          .backupFolderUUID = text(parameters, "backupFolderUUID"),
          .encryptionPassword = json::text(parameters, "encryptionPassword")};
}

Result<Json> RequestHandlers::carryOutBackupSets(const APICall& call) {
  const auto& [route, parameters, client] = call;
  switch (route) {
    case Route::backupSummaries: {
      StorageLocation location =
          TRY(server_.locations.storageLocationWithDbId(integer(parameters, "storageLocationId")));
      return backupSummariesByBackupSetUUID(server_, std::move(location));
    }
    case Route::snapshotGroups:
      return snapshotJSON(server_, integer(parameters, "storageLocationId"), text(parameters, "backupSetUUID"),
                          json::text(parameters, "encryptionPassword"), limit(parameters));
    case Route::tree: {
      const BlobLoc blobLoc = TRY(BlobLoc::fromJSON(parameters.at("blobLoc")));
      std::string listing;
      {
        const Tree tree =
            TRY(treeWithBlobLoc(server_, blobLoc, integer(parameters, "storageLocationId"),
                                text(parameters, "backupPlanUUID"), json::text(parameters, "encryptionPassword")));
        listing = tree.jsonText();
      }
      ::malloc_trim(0);  // else the agent would keep the memory that each large directory took
      return listing;
    }
    case Route::backupRecords:
      return backupRecordsJSON(server_, recordsRequest(parameters), json::date(parameters, "startDate"),
                               limit(parameters));
    case Route::backupRecord:
      return backupRecordJSON(server_, recordsRequest(parameters), json::text(parameters, "relativePath"),
                              truth(parameters, "includeErrors"));
    case Route::deleteBackupRecord:
      return reply(deleteBackupRecord(server_, integer(parameters, "storageLocationId"),
                                      text(parameters, "backupSetUUID"), text(parameters, "backupFolderUUID"),
                                      json::date(parameters, "creationDate").value()));
    case Route::adoptBackupSet:
      TRY(adoptBackupSet(server_, integer(parameters, "storageLocationId"), text(parameters, "planUUID"),
                         json::text(parameters, "encryptionPassword").value_or("")));
      return Json();
    case Route::deleteBackupSet:
      return reply(
          deleteBackupSet(server_, integer(parameters, "storageLocationId"), text(parameters, "backupSetUUID")));
    case Route::recoverDeletedBackupSet:
      return reply(recoverDeletedBackupSet(server_, integer(parameters, "storageLocationId"),
                                           text(parameters, "backupSetUUID")));
    case Route::downloadBackupSet:
      return reply(downloadBackupSet(server_, integer(parameters, "storageLocationId"),
                                     text(parameters, "backupSetUUID"), text(parameters, "destination")));
    case Route::uploadBackupSet:
      return reply(
          uploadBackupSet(server_, text(parameters, "backupSetPath"), integer(parameters, "storageLocationId")));
    case Route::abortDownloadBackupSet:
    case Route::abortUploadBackupSet:
      server_.agent.backupSetJobs.cancelJob(text(parameters, "activityUUID"));
      return Json();
    case Route::restore:
      return reply(startRestoreJob(server_, parameters));
    case Route::restoreFromSearchResult:
      return reply(restoreFromSearchResult(server_, parameters));
    case Route::abortRestoreJob:
      server_.agent.restores.cancelJob(text(parameters, "activityUUID"));
      return Json();
    case Route::startSearch:
      return reply(server_.search.start(client, text(parameters, "searchText")));
    case Route::searchResults: {
      const auto found = server_.search.popResults(client);
      return Json{{"results", toJSON(found.results)}, {"isComplete", found.searchIsComplete}};
    }
    case Route::cancelSearch:
      server_.search.cancel(client);
      return Json();

    // --- Other groups ---
    case Route::login... Route::kivPremiumStoredSize:
    case Route::addKiv5Buckets... Route::verifyAccountPassword:
      break;
  }
  return Json();
}

}  // namespace kiv
