#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Json.h"

// Every request of the local API, in one table. The agent dispatches from it, and clients call through it.
namespace kiv {

// Named after what a client asks for.
enum class Route {
  // Settings and the agent itself
  login,
  setAppPassword,
  settings,
  logLevel,
  setLogLevel,
  setThrottleDiskIO,
  hideMenubarIcon,
  setHideMenubarIcon,
  animateMenubarIcon,
  setAnimateMenubarIcon,
  suppressAllUserNotifications,
  setSendCrashReports,
  setAutoUpdate,
  fullDiskAccessGranted,
  sendLogFile,
  uninstall,
  sendWiFiSSID,
  combinedInfo,
  stats,
  networkInterfaces,
  setProGroup,
  startCacheUsageReport,
  cancelCacheUsageReport,
  cacheUsageReportStatus,
  sendCacheUsageReport,
  checkForAppUpdate,
  skipAppUpdateVersion,
  installAppUpdate,

  // Plans and activities
  allBackupPlans,
  saveBackupPlan,
  deleteBackupPlan,
  startBackupPlan,
  stopBackupPlan,
  pauseBackups,
  resumeBackups,
  resumeDate,
  clearCacheForBackupPlan,
  giveUpLostFiles,
  createTestBackupRecords,
  thinBackupRecords,
  changeEncryptionPassword,
  backupTimesForBackupPlan,
  storedSizeForBackupPlan,
  latestBackupActivities,
  allActivities,
  activityLog,
  activityErrors,
  smtpPassword,
  testEmailSettings,

  // Storage locations
  allStorageLocations,
  addS3StorageLocation,
  addS3CompatibleStorageLocation,
  addWasabiStorageLocation,
  addTencentStorageLocation,
  addFilebaseStorageLocation,
  addMegaS4StorageLocation,
  addStorjStorageLocation,
  addB2StorageLocation,
  addGCSStorageLocation,
  addGoogleStorageLocation,
  addAmazonDriveStorageLocation,
  addDropboxStorageLocation,
  addOneDriveStorageLocation,
  addSharePointStorageLocation,
  addPCloudStorageLocation,
  addSFTPStorageLocation,
  addFolderStorageLocation,
  s3BucketNames,
  b2Buckets,
  gcsBuckets,
  googleSharedDrives,
  updateStorageLocationName,
  updateStorageLocationCredentials,
  setDualStackHostname,
  clearCacheForStorageLocation,
  deleteStorageLocation,
  acceptFingerprint,
  objectLockEnabled,
  storageLocationSecrets,
  oauthTokenIsValid,
  itemsByNameAtStorageLocation,
  accountEmailAddressForDropbox,
  accountEmailAddressForMSGraph,
  accountEmailAddressForPCloud,
  oauthCode,
  kivPremiumStoredSize,

  // Backup sets, restore and search
  backupSummaries,
  snapshotGroups,
  tree,
  backupRecords,
  backupRecord,
  deleteBackupRecord,
  adoptBackupSet,
  deleteBackupSet,
  recoverDeletedBackupSet,
  downloadBackupSet,
  uploadBackupSet,
  abortDownloadBackupSet,
  abortUploadBackupSet,
  restore,
  restoreFromSearchResult,
  abortRestoreJob,
  startSearch,
  searchResults,
  cancelSearch,

  // Earlier versions and the other product
  addKiv5Buckets,
  kiv5Buckets,
  kiv5Commits,
  kiv5Tree,
  startCachingTreeIndexes,
  cancelTreeIndexCaching,
  treeIndexCachingStatus,
  kiv5Restore,
  revertBackupSetToKiv5,
  loadKiv5Settings,
  convertVumsuite,

  // The computer's volumes and folders, and the maker's accounts
  volumes,
  volumeForPath,
  volumeForDiskIdentifier,
  rootFolderNodes,
  folderNodes,
  folderNode,
  itemsInDirectory,
  itemsInDirectoryWithDiskIdentifier,
  networkVolumes,
  testNetworkVolume,
  saveNetworkVolume,
  removeNetworkVolume,
  emailVerificationRequired,
  setAccountPassword,
  verifyAccountPassword,
};

struct RouteKey {
  enum class Type { text, integer, truth, date, object };
  std::string_view name;
  Type type = Type::text;
  bool isOptional = false;
};

struct RouteInfo {
  enum class Reply { nothing, json, bytes };
  Route route;
  std::string_view method;
  std::string_view path;  // "/api/v1/backups/{backupPlanId}": the names in braces are keys too
  std::vector<RouteKey> keys;
  Reply reply;
};

// In the order of the enumeration.
std::span<const RouteInfo> allRoutes();
const RouteInfo& routeInfo(Route route);

// A request as both sides see it. Its parameters travel in the path, in the query of a GET or in the body of anything
// else; here they are one object.
struct APICall {
  static constexpr std::string_view errorDomain = "RequestManagerErrorDomain";

  Route route;
  Json parameters = Json::object();
  std::string clientUUID = {};  // from the headers, which are not part of the calls below

  // The agent's side. The target is what follows the method in the request, and the body is decrypted already. In the
  // result, every required key is present, and every key of the table has its type. Other keys are passed on unchecked.
  // A location's id is called storageLocationId, whichever of its two names the client used.
  static Result<APICall> fromRequest(std::string_view method, std::string_view target, ByteView body);

  // The client's side. The body is not encrypted yet, and empty for a GET.
  struct Request {
    std::string_view method;
    std::string uri, body;
  };
  Request request() const;
};

}  // namespace kiv
