/*
 * Turns requests of the local API into checked parameter objects, and such objects back into
 * requests. Both directions read one table, which gives a route its method, path pattern, keys and
 * kind of reply. On the way in, the row is found by method and path, the values are gathered from
 * the path and from the query or body, and then the row's keys are checked. On the way out, the
 * pattern is filled and the remaining parameters go into the query or body. What one side writes
 * must stay readable for the other.
 */
#include "agentapi/Routes.h"

#include <fmt/format.h>

#include "core/base/Text.h"
#include "core/http/URL.h"

namespace kiv {
namespace {

// The rows must stand in the order of the enumeration, because routeInfo uses the route's number
// as an index; a new route goes to the same place in both. A key written as {"name"} alone is a
// required text. A name in braces in a path has to be among the row's keys as well: fromRequest
// converts and checks listed keys only, so backupPlanId from /api/v1/backups/3 would otherwise
// stay the text "3".
std::vector<RouteInfo> makeRoutes() {
  using enum RouteKey::Type;
  using enum RouteInfo::Reply;
  constexpr bool optional = true;
  // Shared by many rows, which keeps its name and type the same in them. The name matters to
  // fromRequest, which accepts storageLocationDbId in its place.
  const RouteKey storageLocationId{"storageLocationId", integer};
  const RouteKey backupPlanId{"backupPlanId", integer};
  // Optional for the rows that share it. The row of changeEncryptionPassword spells out a key of
  // the same name instead, because there the password is required.
  const RouteKey encryptionPassword{"encryptionPassword", text, optional};
  const RouteKey createBucket{"createBucket", truth, optional};
  const RouteKey regionName{"regionName", text, optional};  // for a new bucket; an existing bucket tells its own region

  // clang-format off
  return {
      {Route::login, "POST", "/api/v1/login", {}, nothing},
      {Route::setAppPassword, "POST", "/api/v1/settings/setAppPassword", {{"newPassword"}}, nothing},
      {Route::settings, "GET", "/api/v1/settings", {}, json},
      {Route::logLevel, "GET", "/api/v1/logLevel", {}, json},
      {Route::setLogLevel, "PUT", "/api/v1/logLevel", {{"logLevel", integer}}, nothing},
      {Route::setThrottleDiskIO, "PUT", "/api/v1/throttleDiskIO", {{"throttleDiskIO", truth}}, nothing},
      {Route::hideMenubarIcon, "GET", "/api/v1/hideMenubarIcon", {}, json},
      {Route::setHideMenubarIcon, "PUT", "/api/v1/hideMenubarIcon", {{"hideMenubarIcon", truth}}, nothing},
      {Route::animateMenubarIcon, "GET", "/api/v1/animateMenubarIcon", {}, json},
      {Route::setAnimateMenubarIcon, "PUT", "/api/v1/animateMenubarIcon", {{"animateMenubarIcon", truth}}, nothing},
      {Route::suppressAllUserNotifications, "GET", "/api/v1/suppressAllUserNotifications", {}, json},
      {Route::setSendCrashReports, "PUT", "/api/v1/sendCrashReports", {{"sendCrashReports", truth}}, nothing},
      {Route::setAutoUpdate, "PUT", "/api/v1/autoUpdate", {{"autoUpdate", truth}}, nothing},
      {Route::fullDiskAccessGranted, "GET", "/api/v1/fullDiskAccessGranted", {}, json},
      {Route::sendLogFile, "POST", "/api/v1/settings/sendLogFile", {{"emailAddress", text, optional}}, nothing},
      {Route::uninstall, "POST", "/api/v1/uninstall", {{"deleteConfigFiles", truth}}, nothing},
      {Route::sendWiFiSSID, "POST", "/api/v1/wiFiSSID", {{"wiFiSSID", text, optional}}, json},
      {Route::combinedInfo, "GET", "/api/v1/combinedInfo", {}, json},
      {Route::stats, "GET", "/api/v1/stats", {}, json},
      {Route::networkInterfaces, "GET", "/api/v1/networkInterfaces", {}, json},
      {Route::setProGroup, "POST", "/api/v1/setProGroup",
       {{"scriptKeyId"}, {"privateKeyPEM"}, {"groupUUID", text, optional}}, nothing},
      {Route::startCacheUsageReport, "POST", "/api/v1/cacheUsage/start", {}, nothing},
      {Route::cancelCacheUsageReport, "POST", "/api/v1/cacheUsage/cancel", {}, nothing},
      {Route::cacheUsageReportStatus, "GET", "/api/v1/cacheUsage/status", {}, json},
      {Route::sendCacheUsageReport, "POST", "/api/v1/cacheUsage/send", {{"emailAddress", text, optional}}, json},
      {Route::checkForAppUpdate, "POST", "/api/v1/appUpdate/check", {}, json},
      {Route::skipAppUpdateVersion, "POST", "/api/v1/appUpdate/skip", {{"updateVersion"}}, nothing},
      {Route::installAppUpdate, "POST", "/api/v1/appUpdate/install", {}, nothing},

      {Route::allBackupPlans, "GET", "/api/v1/backups/all", {}, json},
      // The plan is the body, with these two beside its own keys.
      {Route::saveBackupPlan, "PUT", "/api/v1/backups",
       {encryptionPassword, {"reportAuthenticationPassword", text, optional}}, json},
      {Route::deleteBackupPlan, "DELETE", "/api/v1/backups/{backupPlanId}", {backupPlanId}, nothing},
      {Route::startBackupPlan, "POST", "/api/v1/backups/start",
       {backupPlanId, {"validate", truth}, {"applyRetentionRulesOnly", truth}, {"cleanupOnly", truth}}, nothing},
      {Route::stopBackupPlan, "POST", "/api/v1/backups/stop", {backupPlanId}, nothing},
      {Route::pauseBackups, "POST", "/api/v1/backups/pauseAll", {{"resumeDate", date, optional}}, nothing},
      {Route::resumeBackups, "POST", "/api/v1/backups/resumeAll", {}, nothing},
      {Route::resumeDate, "GET", "/api/v1/resumeDate", {}, json},
      {Route::clearCacheForBackupPlan, "POST", "/api/v1/backups/clearCache", {backupPlanId}, nothing},
      {Route::giveUpLostFiles, "POST", "/api/v1/backups/giveUpLostFiles", {backupPlanId}, nothing},
      {Route::createTestBackupRecords, "POST", "/api/v1/backups/createTestBackupRecords", {backupPlanId}, nothing},
      {Route::thinBackupRecords, "POST", "/api/v1/backups/thinBackupRecords",
       {backupPlanId, {"days", integer}}, nothing},
      {Route::changeEncryptionPassword, "POST", "/api/v1/backups/setEncryptionPassword",
       {backupPlanId, {"encryptionPassword"}}, nothing},
      // The plan is the body.
      {Route::backupTimesForBackupPlan, "POST", "/api/v1/nextBackupTimeForBackupPlan", {}, json},
      {Route::storedSizeForBackupPlan, "POST", "/api/v1/storedSizeForBackupPlan", {{"planDbId", integer}}, json},
      {Route::latestBackupActivities, "GET", "/api/v1/activities/latestBackupActivities", {}, json},
      {Route::allActivities, "GET", "/api/v1/activities/all", {{"limit", integer, optional}}, json},
      {Route::activityLog, "GET", "/api/v1/activities/log/{activityUUID}", {{"activityUUID"}}, bytes},
      {Route::activityErrors, "GET", "/api/v1/activities/errors/{activityUUID}", {{"activityUUID"}}, json},
      {Route::smtpPassword, "GET", "/api/v1/smtpPassword", {{"planDbId", integer}}, json},
      // The settings are the body.
      {Route::testEmailSettings, "POST", "/api/v1/testEmailSettings", {}, nothing},

      {Route::allStorageLocations, "GET", "/api/v1/storageLocations/all", {}, json},
      {Route::addS3StorageLocation, "POST", "/api/v1/addS3StorageLocation",
       {{"accessKeyId"}, {"secretAccessKey"}, {"bucketName"}, createBucket, regionName}, json},
      {Route::addS3CompatibleStorageLocation, "POST", "/api/v1/addS3CompatibleStorageLocation",
       {{"url"}, {"accessKeyId"}, {"secretAccessKey"}, {"bucketName"}, createBucket,
        regionName}, json},
      {Route::addWasabiStorageLocation, "POST", "/api/v1/addWasabiStorageLocation",
       {{"url"}, {"accessKeyId"}, {"secretAccessKey"}, {"bucketName"}, createBucket, regionName}, json},
      {Route::addTencentStorageLocation, "POST", "/api/v1/addTencentStorageLocation",
       {{"url"}, {"accessKeyId"}, {"secretAccessKey"}, {"bucketName"}, createBucket, regionName}, json},
      {Route::addFilebaseStorageLocation, "POST", "/api/v1/addFilebaseStorageLocation",
       {{"accessKeyId"}, {"secretAccessKey"}, {"bucketName"}, createBucket}, json},
      {Route::addMegaS4StorageLocation, "POST", "/api/v1/addMegaS4StorageLocation",
       {{"accessKeyId"}, {"secretAccessKey"}, {"endpoint"}, {"bucketName"}, createBucket}, json},
      {Route::addStorjStorageLocation, "POST", "/api/v1/addStorjStorageLocation",
       {{"accessKeyId"}, {"secretAccessKey"}, {"endpoint"}, {"bucketName"}, createBucket}, json},
      {Route::addB2StorageLocation, "POST", "/api/v1/addB2StorageLocation",
       {{"keyId"}, {"applicationKey"}, {"bucketName"}, createBucket}, json},
      {Route::addGCSStorageLocation, "POST", "/api/v1/addGCSStorageLocation",
       {{"emailAddress"}, {"refreshToken"}, {"projectNumber"}, {"bucketName"}, createBucket, regionName,
        {"storageClass", text, optional}}, json},
      {Route::addGoogleStorageLocation, "POST", "/api/v1/addGoogleStorageLocation",
       {{"storageLocation", object}, {"password"}}, json},
      {Route::addAmazonDriveStorageLocation, "POST", "/api/v1/addAmazonDriveStorageLocation", {{"refreshToken"}}, json},
      {Route::addDropboxStorageLocation, "POST", "/api/v1/addDropboxStorageLocation", {{"secret"}}, json},
      {Route::addOneDriveStorageLocation, "POST", "/api/v1/addOneDriveStorageLocation", {{"secret"}}, json},
      {Route::addSharePointStorageLocation, "POST", "/api/v1/addSharePointStorageLocation", {{"secret"}}, json},
      {Route::addPCloudStorageLocation, "POST", "/api/v1/addPCloudStorageLocation", {{"secret"}, {"hostname"}}, json},
      // privateKey is the path of its file.
      {Route::addSFTPStorageLocation, "POST", "/api/v1/addSFTPStorageLocation",
       {{"hostname"}, {"port", integer}, {"username"}, {"password", text, optional}, {"privateKey", text, optional},
        {"privateKeyPassphrase", text, optional}, {"path", text, optional}, {"planType", text, optional}}, json},
      // A path, or a volume and a path on it.
      {Route::addFolderStorageLocation, "POST", "/api/v1/addFolderStorageLocation",
       {{"path", text, optional}, {"diskIdentifier", text, optional}, {"relativePath", text, optional},
        {"name"}}, json},
      {Route::s3BucketNames, "POST", "/api/v1/s3BucketNames",
       {{"url"}, {"accessKeyId"}, {"secretAccessKey"}, regionName}, json},
      {Route::b2Buckets, "POST", "/api/v1/b2Buckets", {{"keyId"}, {"applicationKey"}}, json},
      {Route::gcsBuckets, "POST", "/api/v1/gcsBuckets", {{"refreshToken"}, {"projectNumber"}}, json},
      {Route::googleSharedDrives, "POST", "/api/v1/googleSharedDrives", {{"emailAddress"}, {"refreshToken"}}, json},
      {Route::updateStorageLocationName, "POST", "/api/v1/storageLocations/updateName",
       {storageLocationId, {"name"}}, nothing},
      {Route::updateStorageLocationCredentials, "POST", "/api/v1/storageLocations/updateCredentials",
       {storageLocationId, {"username", text, optional}, {"password", text, optional},
        {"privateKeyPath", text, optional}, {"privateKeyPassphrase", text, optional}, {"hostname", text, optional},
        {"port", integer, optional}, {"path", text, optional}}, nothing},
      {Route::setDualStackHostname, "POST", "/api/v1/storageLocations/setDualStackHostname",
       {storageLocationId, {"useDualStackHostname", truth}}, nothing},
      {Route::clearCacheForStorageLocation, "POST", "/api/v1/storageLocations/clearCache",
       {storageLocationId}, nothing},
      {Route::deleteStorageLocation, "DELETE", "/api/v1/storageLocations/{storageLocationId}",
       {storageLocationId}, nothing},
      {Route::acceptFingerprint, "POST", "/api/v1/storageLocations/acceptFingerprint", {storageLocationId}, nothing},
      {Route::objectLockEnabled, "POST", "/api/v1/storageLocations/isObjectLockEnabled", {storageLocationId}, json},
      {Route::storageLocationSecrets, "GET", "/api/v1/storageLocationSecrets", {storageLocationId}, json},
      {Route::oauthTokenIsValid, "POST", "/api/v1/oauthTokenIsValidForStorageLocationDbId", {storageLocationId}, json},
      {Route::itemsByNameAtStorageLocation, "POST", "/api/v1/itemsByNameAtStorageLocation",
       {storageLocationId, {"relativePath"}}, json},
      {Route::accountEmailAddressForDropbox, "POST", "/api/v1/accountEmailAddressForDropboxAccessToken",
       {{"accessToken"}}, json},
      {Route::accountEmailAddressForMSGraph, "POST", "/api/v1/accountEmailAddressForMSGraphRefreshToken",
       {{"refreshToken"}}, json},
      {Route::accountEmailAddressForPCloud, "POST", "/api/v1/accountEmailAddressForPCloudAccessToken",
       {{"accessToken"}, {"hostname"}}, json},
      {Route::oauthCode, "POST", "/api/v1/oauthCode", {}, json},
      {Route::kivPremiumStoredSize, "POST", "/api/v1/kivPremiumStoredSize", {{"planUUID"}}, json},

      {Route::backupSummaries, "GET", "/api/v1/backupSummariesByBackupSetUUID", {storageLocationId}, json},
      {Route::snapshotGroups, "POST", "/api/v1/snapshotGroups",
       {storageLocationId, {"backupSetUUID"}, encryptionPassword, {"limit", integer, optional}}, json},
      {Route::tree, "POST", "/api/v1/tree",
       {storageLocationId, {"backupPlanUUID"}, {"blobLoc", object}, encryptionPassword}, bytes},
      {Route::backupRecords, "POST", "/api/v1/backupRecords",
       {storageLocationId, {"planUUID"}, {"backupFolderUUID"}, {"startDate", date, optional},
        {"limit", integer}, encryptionPassword}, json},
      {Route::backupRecord, "POST", "/api/v1/backupRecord",
       {storageLocationId, {"planUUID"}, {"backupFolderUUID"}, {"relativePath", text, optional},
        {"includeErrors", truth}, encryptionPassword}, json},
      {Route::deleteBackupRecord, "DELETE",
       "/api/v1/backupRecords/{storageLocationId}/{backupSetUUID}/{backupFolderUUID}/{creationDate}",
       {storageLocationId, {"backupSetUUID"}, {"backupFolderUUID"}, {"creationDate", date}}, nothing},
      {Route::adoptBackupSet, "POST", "/api/v1/other_backups/adopt",
       {storageLocationId, {"planUUID"}, encryptionPassword}, nothing},
      {Route::deleteBackupSet, "DELETE", "/api/v1/other_backups/{storageLocationId}/{backupSetUUID}",
       {storageLocationId, {"backupSetUUID"}}, json},
      {Route::recoverDeletedBackupSet, "POST", "/api/v1/other_backups/recover",
       {storageLocationId, {"backupSetUUID"}}, json},
      {Route::downloadBackupSet, "POST", "/api/v1/backupSets/download",
       {storageLocationId, {"backupSetUUID"}, {"destination"}}, json},
      {Route::uploadBackupSet, "POST", "/api/v1/backupSets/upload", {storageLocationId, {"backupSetPath"}}, json},
      {Route::abortDownloadBackupSet, "POST", "/api/v1/backupSets/abortDownload", {{"activityUUID"}}, nothing},
      {Route::abortUploadBackupSet, "POST", "/api/v1/backupSets/abortUpload", {{"activityUUID"}}, nothing},
      {Route::restore, "POST", "/api/v2/restore", {}, json},
      {Route::restoreFromSearchResult, "POST", "/api/v2/restoreFromSearchResult", {}, json},
      {Route::abortRestoreJob, "POST", "/api/v1/restore/abort", {{"activityUUID"}}, nothing},
      {Route::startSearch, "POST", "/api/v2/startSearch", {{"searchText"}}, nothing},
      {Route::searchResults, "POST", "/api/v2/searchResults", {}, json},
      {Route::cancelSearch, "POST", "/api/v2/cancelSearch", {}, nothing},

      {Route::addKiv5Buckets, "POST", "/api/v1/backups/addKiv5Buckets", {{"planDbId", integer}}, json},
      {Route::kiv5Buckets, "POST", "/api/v1/kiv5Buckets", {storageLocationId, {"planUUID"}, encryptionPassword}, json},
      {Route::kiv5Commits, "POST", "/api/v1/kiv5Commits",
       {storageLocationId, {"planUUID"}, {"bucketUUID"}, {"startCommitSHA1", text, optional},
        {"limit", integer, optional}, encryptionPassword}, json},
      {Route::kiv5Tree, "POST", "/api/v1/kiv5Tree",
       {storageLocationId, {"planUUID"}, {"bucketUUID"}, {"blobKey", object}, encryptionPassword}, json},
      {Route::startCachingTreeIndexes, "POST", "/api/v1/cacheTreeIndexes",
       {storageLocationId, {"planUUID"}, {"bucketUUID"}, encryptionPassword}, nothing},
      {Route::cancelTreeIndexCaching, "POST", "/api/v1/cancelTreeIndexCaching",
       {storageLocationId, {"planUUID"}, {"bucketUUID"}}, nothing},
      {Route::treeIndexCachingStatus, "POST", "/api/v1/treeIndexCachingStatus",
       {storageLocationId, {"planUUID"}, {"bucketUUID"}}, json},
      {Route::kiv5Restore, "POST", "/api/v2/kiv5Restore", {}, json},
      {Route::revertBackupSetToKiv5, "POST", "/api/v1/backupSets/revertToKiv5",
       {storageLocationId, {"backupSetUUID"}, encryptionPassword}, nothing},
      {Route::loadKiv5Settings, "POST", "/api/v1/loadKiv5Settings",
       {{"username"}, {"homeDirectory"}, {"secretsByTargetUUID", object},
        {"encryptionPasswordsByComputerUUID", object}, {"smtpPassword", text, optional}}, json},
      {Route::convertVumsuite, "POST", "/api/v1/convertVumsuite", {}, nothing},

      {Route::volumes, "GET", "/api/v1/computer/volumes", {}, json},
      {Route::volumeForPath, "POST", "/api/v1/volumeForPath", {{"path"}}, json},
      {Route::volumeForDiskIdentifier, "POST", "/api/v1/volumeForDiskIdentifier", {{"diskIdentifier"}}, json},
      {Route::rootFolderNodes, "GET", "/api/v1/rootFolderNodes", {}, json},
      {Route::folderNodes, "POST", "/api/v1/folderNodesForPath",
       {{"diskIdentifier", text, optional}, {"mountPoint", text, optional}, {"relativePath", text, optional},
        {"path", text, optional}}, json},
      {Route::folderNode, "POST", "/api/v1/folderNodeForPath", {{"path"}}, json},
      {Route::itemsInDirectory, "POST", "/api/v1/itemsInDirectory", {{"directory"}}, json},
      {Route::itemsInDirectoryWithDiskIdentifier, "POST", "/api/v1/itemsInDirectoryWithDiskIdentifierAndRelativePath",
       {{"diskIdentifier"}, {"relativePath"}}, json},
      {Route::networkVolumes, "GET", "/api/v1/networkVolumes", {}, json},
      {Route::testNetworkVolume, "POST", "/api/v1/testNetworkVolume",
       {{"protocol"}, {"uncPath"}, {"username"}, {"password"}}, nothing},
      {Route::saveNetworkVolume, "POST", "/api/v1/saveNetworkVolume",
       {{"protocol"}, {"uncPath"}, {"username"}, {"password"}}, nothing},
      {Route::removeNetworkVolume, "POST", "/api/v1/deleteNetworkVolume", {{"uncPath"}}, nothing},
      {Route::emailVerificationRequired, "GET", "/api/v1/accounts/emailVerificationRequired", {{"emailAddress"}}, json},
      {Route::setAccountPassword, "POST", "/api/v1/accounts/setPassword",
       {{"emailAddress"}, {"verificationCode"}, {"password"}}, nothing},
      {Route::verifyAccountPassword, "POST", "/api/v1/accounts/verifyPassword",
       {{"emailAddress"}, {"password"}, {"twoFactorAuthenticationCode", text, optional}}, nothing},
  };
  // clang-format on
}

// Takes the text before the next separator off the front, and drops the separator.
std::string_view takeUpTo(char separator, std::string_view& text) {
  const auto piece = text.substr(0, text.find(separator));
  // The extra one is the separator, and the minimum covers a last piece that has none: "a/b"
  // leaves "b", and "b" then removes min(2, 1) = 1 and leaves nothing. "b/" leaves nothing either,
  // so a separator at the very end gives no empty last piece, and callers can loop until the text
  // is empty.
  text.remove_prefix(std::min(piece.size() + 1, text.size()));
  return piece;
}

// Looks at the first character only. A pattern must therefore give a placeholder a whole
// component, and no fixed component may begin with a brace.
bool isPlaceholder(std::string_view component) {
  return component.starts_with('{');
}
std::string_view placeholderName(std::string_view component) {
  // Drops the brace at each end: {backupPlanId} has 14 characters and gives 12. Call it only after
  // isPlaceholder, since substr throws on an empty component.
  return component.substr(1, component.size() - 2);
}

// The values of the pattern's placeholders, as text. Absent when the path doesn't fit the pattern.
std::optional<Json> valuesInPath(std::string_view path, std::string_view pattern) {
  auto values = Json::object();
  // Walks both in step. A pattern begins with a slash, so its first component is empty, and a path
  // without a leading slash fails at once.
  while (!path.empty() && !pattern.empty()) {
    const auto value = takeUpTo('/', path), expected = takeUpTo('/', pattern);
    // An empty component doesn't fill a placeholder; it goes on to the comparison, differs from
    // the text in braces and refuses the path. The value is decoded only after the split, so an
    // escaped slash stays within its component: a%2Fb gives the one value a/b. Fixed components
    // are compared as they were sent.
    if (isPlaceholder(expected) && !value.empty())
      values[std::string(placeholderName(expected))] = percentDecoded(value);
    else if (value != expected)
      return {};
  }
  // One side may have ended first: /api/v1/other_backups/3 leaves {backupSetUUID} over in the
  // pattern, and /api/v1/login/more has a component too many. Neither fits.
  return path.empty() && pattern.empty() ? std::optional(std::move(values)) : std::nullopt;
}

bool hasType(const Json& parameters, const RouteKey& key) {
  switch (key.type) {
    case RouteKey::Type::text:
      return json::text(parameters, key.name).has_value();
    case RouteKey::Type::integer:
      return json::integer(parameters, key.name).has_value();
    case RouteKey::Type::truth:
      return json::truth(parameters, key.name).has_value();
    case RouteKey::Type::date:
      return json::date(parameters, key.name).has_value();
    case RouteKey::Type::object:
      return json::object(parameters, key.name) != nullptr;
  }
  return false;
}

}  // namespace

std::span<const RouteInfo> allRoutes() {
  // Built on the first call, and only once even if several threads make that call together, as the
  // language guarantees for a local static. The vector isn't changed afterwards, so spans and
  // references to its rows stay valid while the program runs.
  static const std::vector<RouteInfo> routes = makeRoutes();
  return routes;
}

// Finds the row without a search: login has the number 0 and is row 0. The index isn't checked, so
// the table must have the route's row at that very place; the test EveryCallArrivesAsItWasSent
// compares the two orders.
const RouteInfo& routeInfo(Route route) {
  return allRoutes()[static_cast<size_t>(route)];
}

// Finds the row, collects the parameters, then checks them against the row's keys in the order of
// the table. The first key at fault ends it, so an error names one key even if several are wrong.
// The failures share one domain and the code -1 and differ only in their description.
Result<APICall> APICall::fromRequest(std::string_view method, std::string_view target, ByteView body) {
  std::string_view query = target;
  const std::string path(takeUpTo('?', query));

  const RouteInfo* info = nullptr;
  std::optional<Json> values;
  // The first row that fits wins, and its path values are kept for later. A row with a placeholder
  // would therefore hide a later one of the same method that has fixed text in that place. The
  // method has to be compared too, because GET and PUT share paths such as /api/v1/logLevel.
  for (const RouteInfo& route : allRoutes()) {
    if (route.method != method) continue;
    values = valuesInPath(path, route.path);
    if (values) {
      info = &route;
      break;
    }
  }
  // The message has the path without the query, so values sent there don't reach it, and it cuts
  // the method to 10 and the path to 100 characters. Past this line, values is set.
  if (!info) return fail(errorDomain, -1, fmt::format("unknown request: {:.10} {:.100}", method, path));

  APICall call{.route = info->route};
  if (method == "GET") {
    while (!query.empty()) {
      // Splits at the raw & and then at the first =, and decodes only afterwards, so an escaped
      // %26 stays part of its value. After the inner takeUpTo, value holds what follows the =:
      // a=b=c gives the name a and the value b=c, and a name without = gets an empty text. When a
      // name occurs twice, the later value replaces the earlier.
      std::string_view value = takeUpTo('&', query);
      const std::string name = percentDecoded(takeUpTo('=', value));
      call.parameters[name] = percentDecoded(value);
    }
  } else {
    auto parsed = json::parse(body);
    // Refuses an empty body too, so a client has to send {} even for a route without parameters.
    if (!parsed || !parsed->is_object()) return fail(errorDomain, -1, "the request's body is not a JSON object");
    call.parameters = *std::move(parsed);
  }
  // Merged last so that the path wins over a query or body value of the same name. The conversion
  // below relies on it: it takes a name found in values to hold the path's text.
  call.parameters.update(*values);

  Json& parameters = call.parameters;
  for (const RouteKey& key : info->keys) {
    const std::string name(key.name);
    // Renames the key before the lookup, so that the checks below see one name:
    // {"storageLocationDbId":7} becomes {"storageLocationId":7}. If the client sent both,
    // storageLocationId counts and the other stays as an unchecked parameter.
    if (name == "storageLocationId" && !parameters.contains(name) && parameters.contains("storageLocationDbId")) {
      parameters[name] = std::move(parameters["storageLocationDbId"]);
      parameters.erase("storageLocationDbId");
    }
    const auto value = parameters.find(name);
    // Null counts as absent. An optional null is erased, so readers of the parameters have to test
    // only for presence; erasing a name that isn't there does nothing.
    if (value == parameters.end() || value->is_null()) {
      if (!key.isOptional) return fail(errorDomain, -1, "missing " + name);
      parameters.erase(name);
      continue;
    }
    // Path and query carry only text, while a JSON body has types of its own. So 3 in
    // /api/v1/backups/3 becomes a number, but "3" in the body of /api/v1/backups/stop stays text
    // and is refused.
    const bool isTextOnTheWay = method == "GET" || values->contains(name);
    if (isTextOnTheWay && key.type != RouteKey::Type::text) {
      // Text keys skip this, or a password of 123 would turn into a number. get_ref throws unless
      // the value is a string, which holds because path and query put in nothing else. Text that
      // doesn't parse, such as 3x or the empty value of limit=, stays as it is and fails the type
      // check below.
      if (auto number = json::parse(value->get_ref<const std::string&>())) *value = *std::move(number);
    }
    if (!hasType(parameters, key)) return fail(errorDomain, -1, "invalid " + name);
  }
  return call;
}

// Works on a copy, from which the values used in the path are taken out, so that the rest can go
// into the query or body and the call itself stays unchanged. It checks neither presence nor type;
// that is left to fromRequest.
APICall::Request APICall::request() const {
  const RouteInfo& info = routeInfo(route);
  Json rest = parameters;
  // Strings go out without JSON quotes, since fromRequest takes text keys as they come. Other
  // values are written as JSON, such as -3 or true, which fromRequest parses back. The escaping
  // has to cover / ? & = and %, at which the receiver splits or decodes.
  const auto escaped = [](const Json& value) {
    const auto text = value.get_ptr<const std::string*>();
    return stringByEscapingURLCharacters(text ? *text : json::write(value));
  };

  Request request{.method = info.method};
  // Skips the leading slash, because takeUpTo would give an empty first component for it and the
  // uri would begin with two slashes.
  for (std::string_view path = info.path.substr(1); !path.empty();) {
    const std::string_view component = takeUpTo('/', path);
    request.uri += '/';
    if (isPlaceholder(component)) {
      const std::string name(placeholderName(component));
      // The key has to be in parameters: operator[] adds a null for an absent one, and that would
      // be written into the path.
      request.uri += escaped(rest[name]);
      rest.erase(name);
    } else {
      request.uri += component;
    }
  }
  if (info.method != "GET") {
    // Written even when the path has used up the parameters, because fromRequest expects an object
    // for every method but GET.
    request.body = json::write(rest);
    return request;
  }
  // The first parameter follows a question mark and later ones an ampersand: a limit of -1 gives
  // ?limit=-1. Without parameters the loop doesn't run and no question mark is added. Names are
  // written unescaped, so they must be free of characters with a meaning in a URL, as the table's
  // names are.
  for (char separator = '?'; const auto& [name, value] : rest.items()) {
    request.uri += separator + name + '=' + escaped(value);
    separator = '&';
  }
  return request;
}

}  // namespace kiv
