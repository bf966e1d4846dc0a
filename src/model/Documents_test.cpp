#include <gtest/gtest.h>

#include <algorithm>

#include "model/Activity.h"
#include "model/ActivityError.h"
#include "model/BackupPlan.h"
#include "model/Kiv5Commit.h"
#include "model/Kiv5Tree.h"
#include "model/StorageLocation.h"
#include "model/Volume.h"

namespace kiv {
namespace {

Json parse(std::string_view text) {
  return json::parse(text).value();
}

const auto kPlan = R"({
  "active": true, "managed": true, "proGroupUUID": "G", "version": 2, "id": 9007199254740993, "creationTime": 1600000000,
  "updateTime": 1600000001, "storageLocationId": 4, "isEncrypted": true,
  "scheduleJSON": {"type": "Daily", "later": {"a": [1, null]}}, "retainAll": true, "retainHours": 1, "retainDays": 2,
  "retainWeeks": 3, "retainMonths": 4, "useAPFSSnapshots": true, "keepDeletedFiles": true, "wakeForBackup": true,
  "preventSleep": true, "notifyOnError": true, "notifyOnSuccess": true, "transferRateJSON": {"later": 1},
  "includeNetworkInterfaces": true,
  "excludedNetworkInterfaces": [{"bsdName": "eth0", "displayName": "LAN", "interfaceType": "Ethernet"}],
  "includeWiFiNetworks": true, "excludedWiFiNetworkNames": ["B", "a"], "emailReportJSON": {"when": "always", "later": 1},
  "noBackupsAlertDays": 5, "name": "N", "planUUID": "P", "threadCount": 2, "datalessFilesOption": 1,
  "pauseOnBattery": true, "includeNewVolumes": true, "useBuzhash": true, "budgetGB": 1.5, "budgetDollars": 2,
  "cpuUsage": 25, "preflightScript": "a", "postflightScript": "b", "needsKiv5Buckets": true, "kiv5UseS3IA": true,
  "includeFileListInActivityLog": true, "objectLockAvailable": true, "objectLockDays": 30,
  "objectLockUpdateIntervalDays": 31, "lastBackedUp": 1600000000.7, "backupSetIsInitialized": true,
  "createdAtProConsole": true, "backupFolderPlanMountPointsAreInitialized": true,
  "preventBackupOnConstrainedNetworks": true, "preventBackupOnExpensiveNetworks": true,
  "backupFolderPlansByUUID": {"F": {
    "skipDuringBackup": true, "skipIfNotMounted": true, "skipTMExcludes": true, "allDrives": true,
    "useDiskIdentifier": true, "backupFolderUUID": "F", "name": "Home", "ignoredRelativePaths": ["/x"],
    "wildcardExcludes": ["*.o"], "regexExcludes": ["^a"], "excludedDrives": [{"diskIdentifier": "D", "later": 1}],
    "blobStorageClass": "STANDARD", "localPath": "/home", "localMountPoint": "/", "vaultName": "V",
    "vaultCreatedDate": 1, "plistDeletedDate": 2, "diskIdentifier": "ROOT", "relativePath": "/home"}}})";

const auto kLocation = R"({
  "id": 3, "creationTime": 1, "updateTime": 2, "active": true, "uuid": "U", "managed": true, "proGroupUUID": "G",
  "name": "N", "planType": "backup", "providerType": "s3", "username": "u", "hasPassword": true, "privateKeyPath": "/k",
  "hasPrivateKeyPassphrase": true, "oauthClientName": "o", "s3BucketVersioningIsOn": false, "hostname": "h", "port": 443,
  "useSSL": true, "regionName": "r", "path": "/bucket", "displayDescription": "S3:/bucket"})";

const auto kVolume = R"({
  "diskIdentifier": "ROOT", "volumeUUID": "U", "volumeName": "root", "mountPoint": "/", "fileSystem": "sda1",
  "fsTypeName": "ext4", "fsType": 4294967295, "device": -5, "owner": 1000, "isMountedDMG": true,
  "isLocallyAttachedDisk": true, "dontBrowse": true, "readOnly": true})";

const auto kActivity = R"({
  "createdTime": 1, "updatedTime": 2, "dataVersion": 3, "uuid": "U", "type": "restore", "subType": "restore",
  "message": "m", "countOfBytes": 18446744073709551615, "countOfFiles": 4, "totalBytes": 5, "totalFiles": 6,
  "countOfBytesUploaded": 7, "countOfFilesUploaded": 8, "currentFile": "/f", "finishedTime": 9, "snapshotPath": "/s",
  "aborted": true, "abortReason": "a", "backupSetUUID": "B", "backupPlanDbId": 10, "storageLocationDbId": 11,
  "activityLogPath": "/l", "remoteActivityLogDir": "/r", "errorCount": 12, "maxErrorSeverity": 4, "restoreFromDate": 13,
  "selectedKeys": ["/x", "/y"], "restoreOption": "o", "restoreDestination": "/d", "pauseReason": "p"})";

const auto kActivityError = R"({
  "severity": 3, "errorDomain": "D", "errorCode": -5, "errorMessage": "m", "localPath": "/home/a", "relativePath": "/a",
  "volumeName": "root", "diskIdentifier": "ROOT", "backupFolderUUID": "F", "pathIsDirectory": true,
  "aggregatedCount": 2, "createdTime": 1600000000.25})";

Json blobKey() {
  return parse(R"({"storageType": 2, "archiveId": "A", "archiveSize": 18446744073709551615, "archiveUploadedDate": 5,
    "sha1": "00112233445566778899aabbccddeeff00112233", "stretchEncryptionKey": true, "compressionType": 1})");
}

Json kiv5Node() {
  Json json = parse(R"({
    "isTree": true, "treeContainsMissingItems": true, "uncompressedDataSize": 1, "xattrsSize": 2, "uid": -3, "gid": 4,
    "mode": 5, "mtime_sec": -6, "mtime_nsec": 7, "flags": 32768, "finderFlags": 9, "extendedFinderFlags": 10,
    "finderFileType": "TEXT", "finderFileCreator": "ttxt", "isFileExtensionHidden": true, "st_dev": 11,
    "treeVersion": 22, "st_rdev": 12, "ctime_sec": 13, "ctime_nsec": 14, "createTime_sec": 15, "createTime_nsec": 16,
    "st_nlink": 4294967295, "st_ino": 17, "st_blocks": 18, "st_blksize": 4294967295})");
  json["dataBlobKeys"] = {blobKey(), blobKey()};
  json["xattrsBlobKey"] = json["aclBlobKey"] = blobKey();
  return json;
}

Json kiv5Tree() {
  Json json = kiv5Node();
  for (const char* key : {"isTree", "treeContainsMissingItems", "uncompressedDataSize", "dataBlobKeys",
                          "finderFileType", "finderFileCreator", "isFileExtensionHidden"})
    json.erase(key);
  json["nodes"] = {{"a", kiv5Node()}};
  json["missingNodes"] = {{"b", kiv5Node()}};
  return json;
}

Json kiv5Commit() {
  Json json = parse(R"({
    "author": "anna", "comment": "c", "location": "file://mac/", "creationDate": 5, "hasMissingNodes": true,
    "isComplete": true, "bucketXML": "<plist/>", "kivVersion": "5",
    "commitFailedFiles": [{"path": "/x", "errorMessage": "m"}, {}]})");
  json["treeBlobKey"] = blobKey();
  json["parentCommitBlobKey"] = {{"sha1", blobKey()["sha1"]}, {"stretchEncryptionKey", true}};
  return json;
}

TEST(Documents, KeepEveryKey) {
  EXPECT_EQ(Kiv5Tree::fromJSON(kiv5Tree()).toJSON(), kiv5Tree());
  EXPECT_EQ(Kiv5Commit::fromJSON(kiv5Commit()).toJSON(), kiv5Commit());
  EXPECT_EQ(Activity::fromJSON(parse(kActivity)).toJSON(), parse(kActivity));
  EXPECT_EQ(ActivityError::fromJSON(parse(kActivityError)).toJSON(), parse(kActivityError));
  EXPECT_EQ(BackupPlan::fromJSON(parse(kPlan)).toJSON(), parse(kPlan));
  EXPECT_EQ(StorageLocation::fromJSON(parse(kLocation)).toJSON(), parse(kLocation));
  EXPECT_EQ(Volume::fromJSON(parse(kVolume)).toJSON(), parse(kVolume));
  EXPECT_EQ(Volume::fromJSON(parse(kVolume)).description(), "/ (dontbrowse) (readonly) (owner 1000)");
}

TEST(Documents, ReadWithWhatIsMissingOrOfAnotherType) {
  const auto plan = BackupPlan::fromJSON(parse(R"({
    "active": "1", "id": "17", "name": 5, "retainAll": 1, "retainDays": true, "retainHours": {}, "retainWeeks": "many",
    "datalessFilesOption": 4294967297, "threadCount": null, "cpuUsage": null, "noBackupsAlertDays": null,
    "lastBackedUp": "1", "scheduleJSON": [], "password": "secret", "excludedWiFiNetworkNames": ["b", null, "a", "a"],
    "backupFolderPlansByUUID": {"F": null}, "hasBeenRun": true, "totalStoredBytes": 7})"));
  EXPECT_TRUE(plan.active);
  EXPECT_EQ(plan.planDbId, 17);
  EXPECT_EQ(plan.name, "5");
  EXPECT_TRUE(plan.retainAll);
  EXPECT_EQ(plan.retainDays, 1);
  EXPECT_EQ(plan.retainHours, 0);
  EXPECT_EQ(plan.retainWeeks, 0);
  EXPECT_EQ(plan.datalessFilesOption, 0);
  EXPECT_EQ(plan.threadCount, 5);
  EXPECT_EQ(plan.cpuUsage, 50);
  EXPECT_FALSE(plan.lastBackedUp);
  EXPECT_EQ(plan.scheduleJSON["type"], "Hourly");
  EXPECT_EQ(plan.scheduleJSON.size(), 4);
  EXPECT_EQ(plan.totalStoredBytes, 7);

  const Json json = plan.toJSON();
  EXPECT_EQ(json["creationTime"], 0);
  EXPECT_EQ(json["emailReportJSON"], Json({{"when", "never"}}));
  EXPECT_EQ(json["excludedWiFiNetworkNames"], Json({"a", "b"}));
  EXPECT_EQ(json["backupFolderPlansByUUID"]["F"]["wildcardExcludes"], Json::array());
  for (const char* key : {"noBackupsAlertDays", "password", "hasBeenRun", "totalStoredBytes"})
    EXPECT_FALSE(json.contains(key)) << key;

  const auto without =
      BackupPlan::fromJSON({{"budgetGB", 0}, {"budgetDollars", -1}, {"objectLockDays", 0}, {"noBackupsAlertDays", 0}});
  EXPECT_FALSE(without.budgetGB || without.budgetDollars || without.objectLockDays || without.noBackupsAlertDays);
  EXPECT_EQ(BackupPlan::fromJSON(Json()).threadCount, 0);
  EXPECT_EQ(StorageLocation::fromJSON(Json::object()).planType, std::nullopt);
}

TEST(Documents, HaveAFormForClients) {
  const Json json = StorageLocation::fromJSON(parse(kLocation), Form::client).toJSON(Form::client);
  EXPECT_EQ(json.size(), parse(kLocation).size() - 6);
  EXPECT_FALSE(json.contains("uuid"));
  EXPECT_EQ(BackupPlan::fromJSON(Json::object(), Form::client).scheduleJSON.size(), 11);
  EXPECT_EQ(Activity::fromJSON(parse(kActivity)).toJSON(Form::client).size(), parse(kActivity).size() - 2);
}

TEST(Documents, YieldToTheDatabaseRow) {
  const auto plan = BackupPlan::fromRow({.active = false, .id = 8, .json = kPlan, .syncNeeded = true}).value();
  EXPECT_FALSE(plan.active);
  EXPECT_EQ(plan.planDbId, 8);
  EXPECT_TRUE(plan.syncNeeded);
  EXPECT_FALSE(plan.lastBackedUp);
  EXPECT_FALSE(plan.documentCopy().syncNeeded);
  EXPECT_EQ(BackupPlan::fromRow({.id = 8}).error().description(), "nil json for backup plan 8");
  EXPECT_FALSE(BackupPlan::fromRow({.id = 8, .json = "{"}));
  EXPECT_EQ(StorageLocation::fromRow(8, kLocation, true).value().dbId, 8);
}

TEST(Documents, OfAnActivityLeaveOutWhatIsAbsent) {
  const Activity activity{.createdDate = dateFromSeconds(1.9), .uuid = "U", .type = "delete"};
  EXPECT_EQ(activity.toJSON(), parse(R"({
    "createdTime": 1, "dataVersion": 1, "uuid": "U", "type": "delete", "subType": "", "countOfBytes": 0,
    "countOfFiles": 0, "countOfBytesUploaded": 0, "countOfFilesUploaded": 0, "aborted": false, "errorCount": 0,
    "maxErrorSeverity": 0})"));
  EXPECT_EQ(ActivityError::fromJSON(parse(R"({"aggregatedCount": 0})")).aggregatedCount, 1);
}

TEST(ActivityError, SeverityFollowsFromDomainCodeAndFolder) {
  const std::tuple<const char*, int64_t, bool, const char*> cases[] = {
      {"SQLiteErrorDomain", 11, false, "High"},
      {"NSPOSIXErrorDomain", 11, false, "Moderate"},
      {"StorageLocationFSErrorDomain", -47, false, "High"},
      {"DecryptorErrorDomain", -47, false, "Moderate"},
      {"KPSRequestErrorDomain", 500, false, "High"},
      {"VEZRequestErrorDomain", 500, false, "High"},
      {"", -46, false, "High"},
      {"NSPOSIXErrorDomain", 2, false, "Moderate"},
      {"NSPOSIXErrorDomain", 2, true, "High"},
  };
  for (const auto& [domain, code, noFolder, label] : cases) {
    const ActivityError error{.severity = ActivityErrorClassifier::severityForErrorDomain(domain, code, noFolder)};
    EXPECT_EQ(error.severityLabel(), label) << domain << code;
  }
  EXPECT_EQ(ActivityError{.severity = 7}.severityLabel(), "Unclassified");
}

TEST(BackupPlan, IsEqualWhenItBacksUpTheSame) {
  const auto plan = BackupPlan::fromJSON(parse(kPlan));
  const auto with = [](std::string_view key, Json value) {
    Json json = parse(kPlan);
    json[Json::json_pointer(std::string(key))] = std::move(value);
    return BackupPlan::fromJSON(json);
  };
  EXPECT_TRUE(plan.isEqualToBackupPlan(with("/lastBackedUp", 1)));
  EXPECT_TRUE(plan.isEqualToBackupPlan(with("/objectLockDays", 1)));
  EXPECT_TRUE(plan.isEqualToBackupPlan(with("/transferRateJSON/later", true)));
  EXPECT_FALSE(plan.isEqualToBackupPlan(with("/retainDays", 1)));
  EXPECT_FALSE(plan.isEqualToBackupPlan(with("/updateTime", 1)));
  EXPECT_FALSE(plan.isEqualToBackupPlan(with("/backupFolderPlansByUUID/F/wildcardExcludes", {"*.a"})));
  EXPECT_FALSE(plan.isEqualToBackupPlan(with("/objectLockDays", 1), Form::client));

  const auto created = BackupPlan::withDefaults();
  EXPECT_TRUE(created.isEqualToBackupPlan(created.documentCopy()));
  EXPECT_FALSE(created.isEqualToBackupPlan(BackupPlan::withDefaults()));
}

TEST(BackupFolderPlan, DoesNotLeaveOutHomesByDefault) {
  const auto plan = BackupPlan::withDefaults();
  const auto& [uuid, folder] = *plan.backupFolderPlansByUUID.begin();
  EXPECT_EQ(uuid, folder.backupFolderUUID);
  EXPECT_TRUE(folder.allDrives);
  for (const char* path : {"/home", "/etc", "/usr", "/var"})
    EXPECT_EQ(std::ranges::count(folder.wildcardExcludes, path), 0) << path;
  EXPECT_EQ(BackupFolderPlan::macOSWildcardExcludes().size(), 74);
  EXPECT_EQ(BackupFolderPlan::macOSUserDataExcludes().size(), 54);
}

TEST(BackupFolderPlan, DescribesItself) {
  EXPECT_EQ(BackupFolderPlan::allDrivesDefault().description(), "All Drives");
  auto homes = BackupFolderPlan::userDataDefault("ROOT");
  EXPECT_EQ(homes.description(), "/home");
  homes.useDiskIdentifier = true;
  EXPECT_EQ(homes.description(), "ROOT:/home");
}

TEST(Kiv5Tree, KnowsWhetherSomethingIsMissingBelow) {
  auto tree = Kiv5Tree::fromJSON(kiv5Tree());
  EXPECT_TRUE(tree.containsMissingItems());
  tree.missingNodes.clear();
  EXPECT_TRUE(tree.containsMissingItems());
  tree.nodes["a"].isTree = false;
  EXPECT_FALSE(tree.containsMissingItems());
}

TEST(Kiv5Node, IsEqualWhenItDescribesTheSameFile) {
  const auto with = [](const char* key, Json value) {
    Json json = kiv5Node();
    json[key] = std::move(value);
    return Kiv5Node::fromJSON(json);
  };
  const auto node = Kiv5Node::fromJSON(kiv5Node());
  EXPECT_EQ(node, with("isFileExtensionHidden", false));
  EXPECT_EQ(node, with("treeContainsMissingItems", false));
  for (const char* key : {"dataBlobKeys", "aclBlobKey", "finderFileType", "st_ino"}) EXPECT_NE(node, with(key, {}));
  EXPECT_EQ(with("flags", 2147483648).flags, -2147483648);
}

TEST(Kiv5Commit, ReadsWithWhatIsMissing) {
  const auto commit = Kiv5Commit::fromJSON(Json::object());
  EXPECT_TRUE(commit.treeBlobKey.sha1.empty());
  EXPECT_FALSE(commit.isComplete || commit.parentCommitBlobKey);
  EXPECT_EQ(commit.toJSON().size(), 5);
  for (const auto& [location, computer] : std::map<std::string, std::string>{
           {"file://mac/", "mac"}, {"file://mac/Users/", "mac/Users"}, {"file:///", ""}, {"mac/", ""}, {"file://", ""}})
    EXPECT_EQ(Kiv5Commit{.location = location}.computer(), computer) << location;
}

TEST(BlobKey, TakesOnlyTheSHA1OfAnObject) {
  EXPECT_EQ(BlobKey::withSHA1(std::string(40, 'A'))->sha1, std::string(40, 'a'));
  EXPECT_EQ(BlobKey::withSHA1("abcd").error().description(), "invalid sha1 'abcd' for BlobKey (must be 20 bytes)");
  EXPECT_EQ(BlobKey::fromJSON({{"sha1", "../../x"}}).sha1, "");
}

TEST(StorageLocation, DescribesItself) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"s3", "/mybucket", "S3:/mybucket"},
      {"smb", "/server/share/dir", "SMB:\\server\\share\\dir"},
      {"folder", "ROOT:/x", "Folder:/x"},
      {"kivpremium", "/p", "Kiv Cloud Storage"},
      {"tape", "/p", "unknown storage location type:/p"}};
  for (const auto& [type, path, expected] : cases) {
    StorageLocation location;
    location.providerType = type;
    location.path = path;
    EXPECT_EQ(location.displayDescription(), expected);
    EXPECT_EQ(location.provider().isS3Compatible, location.providerType == "s3");
  }
}

TEST(StorageLocation, TellsClientsWhereItLies) {
  const std::tuple<const char*, const char*, const char*, const char*, const char*, bool> cases[] = {
      {"googlecloudstorage", "", "EUR4", "Google Cloud Storage", "Finland and Netherlands", true},
      {"googlecloudstorage", "", "eur4", "Google Cloud Storage", "eur4", true},
      {"kivpremium", "", "US", "Kiv Cloud Storage", "US (multi-region)", true},
      {"s3", "s3.example.com", "us-east-1", "S3-Compatible", "us-east-1", true},
      {"s3", "s3.us-east-1.amazonaws.com", "x", "AWS", "x", true},
      {"sftp", "example.com", "", "SFTP", "", false},
      {"smb", "", "", "SMB", "", false},
      {"tape", "", "", "unknown storage location type", "", false}};
  for (const auto& [type, host, region, typeName, regionDescription, supportsConstrainedNetworks] : cases) {
    StorageLocation location{.providerType = type, .hostname = host, .regionName = region};
    EXPECT_EQ(location.providerTypeDisplayName(), typeName);
    EXPECT_EQ(location.regionDescription(), regionDescription);
    EXPECT_EQ(location.supportsConstrainedNetworks(), supportsConstrainedNetworks) << type;
  }
}

}  // namespace
}  // namespace kiv
