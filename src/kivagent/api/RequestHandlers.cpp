#include "kivagent/api/RequestHandlers.h"

#include <fmt/format.h>

#include <algorithm>
#include <csignal>

#include "backupset/read/CachedFile.h"
#include "core/io/Files.h"
#include "kivagent/activity/ReportMailer.h"
#include "kivagent/server/BackupSets.h"
#include "kivagent/server/Backups.h"
#include "kivagent/server/FolderNodes.h"
#include "kivagent/server/Locations.h"
#include "kivagent/server/PlanReports.h"
#include "kivagent/server/Uninstall.h"
#include "model/BackupPlanSchedule.h"
#include "platform/FullDiskAccess.h"
#include "platform/NetworkState.h"

namespace kiv {
namespace {

// --- Parameters, which the table of routes has checked ---

std::string text(const Json& parameters, std::string_view key) {
  return json::text(parameters, key).value();
}
int64_t integer(const Json& parameters, std::string_view key) {
  return json::integer(parameters, key).value();
}
bool truth(const Json& parameters, std::string_view key) {
  return json::truth(parameters, key).value();
}

// None for a negative one.
std::optional<int64_t> limit(const Json& parameters) {
  const auto limit = json::integer(parameters, "limit");
  return limit && *limit >= 0 ? limit : std::nullopt;
}

RunRequest::Mode runMode(const Json& parameters) {
  if (truth(parameters, "validate")) return RunRequest::kValidate;
  if (truth(parameters, "applyRetentionRulesOnly")) return RunRequest::kRetentionOnly;
  return truth(parameters, "cleanupOnly") ? RunRequest::kCleanupOnly : RunRequest::kBackup;
}

BackupRecordsRequest recordsRequest(const Json& parameters) {
  return {.storageLocationDbId = integer(parameters, "storageLocationId"),
          .backupSetUUID = text(parameters, "planUUID"),
          .backupFolderUUID = text(parameters, "backupFolderUUID"),
          .encryptionPassword = json::text(parameters, "encryptionPassword")};
}

NetworkShare networkShare(const Json& parameters) {
  return {.protocol = text(parameters, "protocol"),
          .uncPath = text(parameters, "uncPath"),
          .username = text(parameters, "username"),
          .password = text(parameters, "password")};
}

// --- Answers ---

template <class T>
Json toJSON(const T& record) {
  return record.toJSON();
}
template <class T>
Json toJSON(const std::vector<T>& records) {
  Json array = Json::array();
  for (const T& record : records) array.push_back(record.toJSON());
  return array;
}

template <class T>
Result<Json> reply(const Result<T>& result) {
  if (!result) return fail(result.error());
  if constexpr (std::is_void_v<T>)
    return Json();
  else
    return toJSON(*result);
}

// An object with this one key; without it when there is no value, or no such thing.
template <class T>
Result<Json> replyWith(const char* key, const Result<T>& value) {
  if (!value && !value.error().isNotFound()) return fail(value.error());
  Json object = Json::object();
  if (value) object[key] = *value;
  return object;
}

std::unexpected<Error> unavailable(std::string_view what) {
  return fail(APICall::errorDomain, -1, fmt::format("{} not available in this version of the agent", what));
}

// --- What needs more than one call ---

template <class T>
Result<Json> setting(const KivServer& server, const char* key, T KivAgentConfig::*field) {
  const KivAgentConfig config = TRY(server.settings.load());
  return Json{{key, config.*field}};
}

Result<Json> nextBackupTime(KivServer& server, const BackupPlan& plan) {
  const PlanLasts lasts = plan.planDbId ? TRY(server.lasts.load(*plan.planDbId)) : PlanLasts();
  Json object = Json::object();
  json::setDate(object, "nextBackupTime",
                BackupPlanSchedule::nextScheduledBackupDate(plan, lasts.lastSessionEndDate, now()));
  return object;
}

Result<Json> activityLog(KivServer& server, const std::string& activityUUID) {
  const Activity activity = TRY(server.activities.activityWithUUID(activityUUID));
  const Bytes log = TRY(contentsOfFile(activity.activityLogPath.value_or("")));
  return Json(textOf(log));
}

Result<> sendTestEmail(const Json& request) {
  const Json* settings = json::object(request, "emailReportJSON");
  auto password = json::text(request, "smtpPassword");
  if (!password) password = json::text(request, "password");
  return ReportMailer(settings ? *settings : request, std::move(password)).sendTestEmail();
}

Result<> renameStorageLocation(KivServer& server, int64_t storageLocationDbId, const std::string& name) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  location.name = name;
  TRY(server.locations.saveStorageLocation(location));
  return {};
}

Result<StorageLocationFS> openLocation(KivServer& server, int64_t storageLocationDbId) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  return StorageLocationFS::open(location, server.storage, &server.opDelegate());
}

// Of all its backup sets. The index of one that a job is changing must stay.
Result<> clearStorageLocationCache(KivServer& server, int64_t storageLocationDbId) {
  const auto slfs = TRY(openLocation(server, storageLocationDbId));
  TRY(slfs.clearItemIdCache());
  const auto backupSets = contentsOfDirectory(CachedFile::backupsCacheDirForStorageLocationDbId(storageLocationDbId));
  if (!backupSets && backupSets.error().isNotFound()) return {};
  if (!backupSets) return fail(backupSets.error());
  for (const std::string& backupSet : *backupSets) {
    const auto lease = server.locks.tryLease(storageLocationDbId, backupSet);
    if (!lease)
      return fail(KivServer::errorDomain, -1,
                  "Another job is using the backup data. Please try again when it has ended.");
    TRY(CachedFile::removeCacheDirForStorageLocationDbId(storageLocationDbId, backupSet));
  }
  return {};
}

Result<Json> oauthTokenIsValid(KivServer& server, int64_t storageLocationDbId) {
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(storageLocationDbId));
  const auto slfs = TRY(StorageLocationFS::open(location, server.storage, &server.opDelegate()));
  std::optional<Error> refusal;
  const bool isValid = TRY(slfs.oauthTokenIsValidAtPath(location.path.value_or("/"), refusal));
  Json object{{"isValid", isValid}};
  if (refusal) object["storageLocationError"] = refusal->toJSON();
  return object;
}

Result<Json> storageLocationSecrets(KivServer& server, int64_t storageLocationDbId) {
  Json secrets = Json::object();
  for (const auto& [key, secret] :
       {std::pair("password", Secret::passwordForStorageLocationDbId(storageLocationDbId)),
        {"privateKeyPassphrase", Secret::privateKeyPassphraseForStorageLocationDbId(storageLocationDbId)}}) {
    const Json object = TRY(replyWith(key, server.secrets.load(secret)));
    secrets.update(object);
  }
  return secrets;
}

Result<bool> isShareInUse(KivServer& server, const std::string& uncPath) {
  const auto plans = TRY(server.plans.activeBackupPlans());
  for (const BackupPlan& plan : plans)
    for (const auto& [uuid, folder] : plan.backupFolderPlansByUUID)
      if (folder.localMountPoint == uncPath) return true;
  const auto locations = TRY(server.locations.activeStorageLocations());
  return std::ranges::any_of(locations, [&](const StorageLocation& location) {
    return location.path.value_or("").starts_with(uncPath + ":");
  });
}

}  // namespace

Result<Json> RequestHandlers::answer(const APICall& call) {
  const auto errors = server_.initializationErrors();
  if (!errors.empty() && call.route != Route::uninstall) return fail(errors.front());
  return carryOut(call);
}

// Every route has its case: the compiler warns of a missing one.
Result<Json> RequestHandlers::carryOut(const APICall& call) {
  const Json& parameters = call.parameters;
  AgentSettings& settings = server_.settings;
  Agent& agent = server_.agent;
  switch (call.route) {
    // --- Settings and the agent itself ---
    case Route::login:
      return Json();
    case Route::setAppPassword:
      if (TRY(settings.setAppPassword(text(parameters, "newPassword")))) pushes_.disconnectAllWebSockets();
      return Json();
    case Route::settings:
      return settings.document();
    case Route::logLevel:
      return setting(server_, "logLevel", &KivAgentConfig::logLevel);
    case Route::setLogLevel:
      return reply(
          settings.setLogLevel(static_cast<int32_t>(std::clamp<int64_t>(integer(parameters, "logLevel"), 0, 5))));
    case Route::setThrottleDiskIO:
      return reply(settings.setThrottleDiskIO(truth(parameters, "throttleDiskIO")));
    case Route::hideMenubarIcon:
      return setting(server_, "hideMenubarIcon", &KivAgentConfig::hideMenubarIcon);
    case Route::setHideMenubarIcon:
      return reply(settings.setHideMenubarIcon(truth(parameters, "hideMenubarIcon")));
    case Route::animateMenubarIcon:
      return setting(server_, "animateMenubarIcon", &KivAgentConfig::animateMenubarIcon);
    case Route::setAnimateMenubarIcon:
      return reply(settings.setAnimateMenubarIcon(truth(parameters, "animateMenubarIcon")));
    case Route::suppressAllUserNotifications:
      return setting(server_, "suppressAllUserNotifications", &KivAgentConfig::suppressAllUserNotifications);
    case Route::setSendCrashReports:
      return reply(settings.setSendCrashReports(truth(parameters, "sendCrashReports")));
    case Route::setAutoUpdate:
      return reply(settings.setAutoUpdate(truth(parameters, "autoUpdate")));
    case Route::fullDiskAccessGranted:
      return replyWith("fullDiskAccessGranted", FullDiskAccess::granted());
    case Route::sendLogFile:
      return unavailable("Sending log files is");
    case Route::uninstall:
      // The program still answers the requests that it has.
      return reply(uninstall(server_, truth(parameters, "deleteConfigFiles"), [] { std::raise(SIGTERM); }));
    case Route::sendWiFiSSID:
      agent.setCachedWiFiSSID(json::text(parameters, "wiFiSSID"));
      return Json::object();
    case Route::combinedInfo: {
      Json info;
      for (const auto& [key, route] : {std::pair("settings", Route::settings),
                                       {"backupPlans", Route::allBackupPlans},
                                       {"storageLocations", Route::allStorageLocations},
                                       {"latestBackupActivities", Route::latestBackupActivities}})
        info[key] = TRY(carryOut({.route = route}));
      return info;
    }
    case Route::stats:
      return statsJSON(server_);
    case Route::networkInterfaces: {
      const auto set = TRY(NetworkState::networkInterfaceSet());
      Json array = Json::array();
      for (const auto& [name, interface] : set.networkInterfaces) array.push_back(interface.toJSON());
      return array;
    }
    case Route::setProGroup:
      return unavailable("Central management is");
    case Route::startCacheUsageReport:
      cacheUsage_.start();
      return Json();
    case Route::cancelCacheUsageReport:
      cacheUsage_.cancel();
      return Json();
    case Route::cacheUsageReportStatus:
      return cacheUsage_.status();
    case Route::sendCacheUsageReport:
      return cacheUsage_.send(json::text(parameters, "emailAddress"));
    case Route::checkForAppUpdate:
      return Json{{"updateAvailable", false}};
    case Route::skipAppUpdateVersion:
      return Json();
    case Route::installAppUpdate:
      return fail(APICall::errorDomain, -1, "This system does not update itself");

    // --- Plans and activities ---
    case Route::allBackupPlans: {
      const auto plans = TRY(server_.plans.allBackupPlans());
      Json array = Json::array();
      for (const BackupPlan& plan : plans) array.push_back(backupPlanJSONWithStoredSize(server_, plan));
      return array;
    }
    case Route::saveBackupPlan: {
      const BackupPlan saved = TRY(saveBackupPlan(server_, parameters));
      return backupPlanJSONWithStoredSize(server_, saved);
    }
    case Route::deleteBackupPlan:
      return reply(deleteBackupPlan(server_, integer(parameters, "backupPlanId")));
    case Route::startBackupPlan:
      return reply(startBackupPlan(server_, integer(parameters, "backupPlanId"), runMode(parameters)));
    case Route::stopBackupPlan:
      return reply(stopBackupPlan(server_, integer(parameters, "backupPlanId")));
    case Route::pauseBackups:
      server_.queue.post([&agent, date = json::date(parameters, "resumeDate")] { agent.pauseAllBackupsUntil(date); });
      return Json();
    case Route::resumeBackups:
      server_.queue.post([&agent] { agent.pauseAllBackupsUntil({}); });
      return Json();
    case Route::resumeDate: {
      Json object = Json::object();
      server_.queue.runAndWait([&] { json::setDate(object, "resumeDate", agent.resumeDate()); });
      return object;
    }
    case Route::clearCacheForBackupPlan:
      return reply(clearCache(server_, integer(parameters, "backupPlanId")));
    case Route::createTestBackupRecords:
      return reply(createTestBackupRecords(server_, integer(parameters, "backupPlanId")));
    case Route::thinBackupRecords:
      return reply(thinBackupRecords(server_, integer(parameters, "backupPlanId"), integer(parameters, "days")));
    case Route::changeEncryptionPassword:
      return reply(
          setEncryptionPassword(server_, integer(parameters, "backupPlanId"), text(parameters, "encryptionPassword")));
    case Route::backupTimesForBackupPlan:
      return nextBackupTime(server_, BackupPlan::fromJSON(parameters));
    case Route::storedSizeForBackupPlan: {
      const BackupPlan plan = TRY(server_.plans.backupPlanWithDbId(integer(parameters, "planDbId")));
      return storedSizeJSONForBackupPlan(server_, plan);
    }
    case Route::latestBackupActivities:
      return reply(server_.activities.latestBackupActivities());
    case Route::allActivities:
      return reply(server_.activities.allActivities(limit(parameters)));
    case Route::activityLog:
      return activityLog(server_, text(parameters, "activityUUID"));
    case Route::activityErrors: {
      const auto errors = TRY(server_.activities.activityErrors(text(parameters, "activityUUID")));
      return Json{{"activityErrors", toJSON(errors)}};
    }
    case Route::smtpPassword:
      return replyWith("smtpPassword",
                       server_.secrets.load(Secret::smtpPasswordForBackupPlanDbId(integer(parameters, "planDbId"))));
    case Route::testEmailSettings:
      return reply(sendTestEmail(parameters));

    // --- Storage locations ---
    case Route::allStorageLocations:
      return reply(server_.locations.allStorageLocations());
    case Route::addFolderStorageLocation:
      return reply(addFolderStorageLocation(server_, parameters));
    case Route::addSFTPStorageLocation:
      return reply(addSFTPStorageLocation(server_, parameters));
    case Route::addS3StorageLocation:
    case Route::addS3CompatibleStorageLocation:
    case Route::addWasabiStorageLocation:
    case Route::addTencentStorageLocation:
    case Route::addFilebaseStorageLocation:
    case Route::addMegaS4StorageLocation:
    case Route::addStorjStorageLocation:
    case Route::addB2StorageLocation:
    case Route::addGCSStorageLocation:
    case Route::addGoogleStorageLocation:
    case Route::addAmazonDriveStorageLocation:
    case Route::addDropboxStorageLocation:
    case Route::addOneDriveStorageLocation:
    case Route::addSharePointStorageLocation:
    case Route::addPCloudStorageLocation:
    case Route::s3BucketNames:
    case Route::b2Buckets:
    case Route::gcsBuckets:
    case Route::googleSharedDrives:
    case Route::setDualStackHostname:
    case Route::accountEmailAddressForDropbox:
    case Route::accountEmailAddressForMSGraph:
    case Route::accountEmailAddressForPCloud:
    case Route::kivPremiumStoredSize:
      return unavailable("Storage locations of this type are");
    case Route::oauthCode:
      return Json::object();
    case Route::updateStorageLocationName:
      return reply(renameStorageLocation(server_, integer(parameters, "storageLocationId"), text(parameters, "name")));
    case Route::updateStorageLocationCredentials:
      return reply(updateStorageLocationCredentials(server_, parameters));
    case Route::clearCacheForStorageLocation:
      return reply(clearStorageLocationCache(server_, integer(parameters, "storageLocationId")));
    case Route::deleteStorageLocation:
      return reply(server_.locations.deleteStorageLocation(integer(parameters, "storageLocationId")));
    case Route::acceptFingerprint:
      return reply(acceptFingerprint(server_, integer(parameters, "storageLocationId")));
    case Route::objectLockEnabled: {
      const auto slfs = TRY(openLocation(server_, integer(parameters, "storageLocationId")));
      return replyWith("objectLockEnabled", slfs.isObjectLockEnabled());
    }
    case Route::storageLocationSecrets:
      return storageLocationSecrets(server_, integer(parameters, "storageLocationId"));
    case Route::oauthTokenIsValid:
      return oauthTokenIsValid(server_, integer(parameters, "storageLocationId"));
    case Route::itemsByNameAtStorageLocation:
      return itemsByNameAtStorageLocation(server_, integer(parameters, "storageLocationId"),
                                          text(parameters, "relativePath"));

    // --- Backup sets, restore and search ---
    case Route::backupSummaries: {
      StorageLocation location =
          TRY(server_.locations.storageLocationWithDbId(integer(parameters, "storageLocationId")));
      return backupSummariesByBackupSetUUID(server_, std::move(location));
    }
    case Route::snapshotGroups:
      return snapshotJSON(server_, integer(parameters, "storageLocationId"), text(parameters, "backupSetUUID"),
                          json::text(parameters, "encryptionPassword"));
    case Route::tree: {
      const BlobLoc blobLoc = TRY(BlobLoc::fromJSON(parameters.at("blobLoc")));
      const auto tree =
          TRY(treeWithBlobLoc(server_, blobLoc, integer(parameters, "storageLocationId"),
                              text(parameters, "backupPlanUUID"), json::text(parameters, "encryptionPassword")));
      return tree->toJSON();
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
      agent.backupSetJobs.cancelJob(text(parameters, "activityUUID"));
      return Json();
    case Route::restore:
      return reply(startRestoreJob(server_, parameters));
    case Route::restoreFromSearchResult:
      return reply(restoreFromSearchResult(server_, parameters));
    case Route::abortRestoreJob:
      agent.restores.cancelJob(text(parameters, "activityUUID"));
      return Json();
    case Route::startSearch:
      return reply(server_.search.start(text(parameters, "searchText")));
    case Route::searchResults: {
      const auto found = server_.search.popResults();
      return Json{{"results", toJSON(found.results)}, {"isComplete", found.searchIsComplete}};
    }
    case Route::cancelSearch:
      server_.search.cancel();
      return Json();

    // --- Earlier versions and the other product ---
    case Route::adoptBackupSet:
      return unavailable("Taking over the backup data of another computer is");
    case Route::addKiv5Buckets:
    case Route::kiv5Buckets:
    case Route::kiv5Commits:
    case Route::kiv5Tree:
    case Route::startCachingTreeIndexes:
    case Route::cancelTreeIndexCaching:
    case Route::treeIndexCachingStatus:
    case Route::kiv5Restore:
    case Route::revertBackupSetToKiv5:
    case Route::loadKiv5Settings:
    case Route::convertVumsuite:
      return unavailable("Backup data of earlier formats is");

    // --- The computer's volumes and folders, and the maker's accounts ---
    case Route::volumes:
      return toJSON(server_.volumes.mountedVolumes());
    case Route::volumeForPath:
      return reply(server_.volumes.volumeForPath(text(parameters, "path")));
    case Route::volumeForDiskIdentifier:
      return reply(server_.volumes.volumeForDiskIdentifier(text(parameters, "diskIdentifier")));
    case Route::rootFolderNodes:
      return rootFolderNodes(server_);
    case Route::folderNodes:
      return folderNodes(server_, parameters);
    case Route::folderNode:
      return folderNode(server_, parameters);
    case Route::itemsInDirectory:
      return itemsInDirectory(server_, {{"path", parameters.at("directory")}});
    case Route::itemsInDirectoryWithDiskIdentifier:
      return itemsInDirectory(server_, parameters);
    case Route::networkVolumes:
      return reply(server_.networkVolumes.allExisting());
    case Route::testNetworkVolume:
      return reply(server_.networkVolumes.test(networkShare(parameters)));
    case Route::saveNetworkVolume:
      return reply(server_.networkVolumes.save(networkShare(parameters)));
    case Route::removeNetworkVolume:
      return reply(server_.networkVolumes.remove(
          text(parameters, "uncPath"), [this](const std::string& uncPath) { return isShareInUse(server_, uncPath); }));
    case Route::emailVerificationRequired:
    case Route::setAccountPassword:
    case Route::verifyAccountPassword:
      return unavailable("Accounts of the online service are");
  }
  return Json();
}

}  // namespace kiv
