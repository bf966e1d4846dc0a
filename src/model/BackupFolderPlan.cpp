#include "model/BackupFolderPlan.h"

#include <algorithm>
#include <iterator>

#include "core/crypto/Random.h"

namespace kiv {

namespace {

// clang-format off
constexpr const char* kMacOSExcludes[] = {
    ".DocumentRevisions-V100", ".MobileBackups", ".MobileBackups.trash", ".Spotlight-V100", ".TemporaryItems",
    ".Trash", ".Trashes", ".dbfseventsd", ".dropbox", ".dropbox.cache", ".fseventsd", ".hotfiles.btree", ".vol",
    "Backups.backupdb", "Cache", "Caches", "DerivedData", "node_modules", "Logs", "assetBundleCache.plist",
    "com.apple.MobileAsset.SpotlightResources.plist", "com.apple.milod", "*/iTunes/iTunes Media/Downloads",
    "*/iTunes/iTunes Media/Podcasts", "*/iTunes/Album Artwork", "*/iTunes/Previous iTunes Libraries",
    "*/Library/Application Support/CrashReporter", "*/Library/Application Support/Dropbox",
    "*/Library/Application Support/Google", "*/Library/Application Support/MobileSync/Backup",
    "*/Library/Application Support/com.apple.LaunchServicesTemplateApp.dv", "*/Library/Biome", "*/Library/Caches",
    "*/Library/Containers/com.apple.mail/Data/Library/Mail Downloads",
    "*/Library/Containers/com.apple.mail/Data/DataVaults", "*/Library/Developer",
    "*/Library/Google/GoogleSoftwareUpdate", "*/Library/Metadata/CoreSpotlight", "*/Library/Mirrors",
    "*/Library/PubSub/Database", "*/Library/PubSub/Downloads", "*/Library/PubSub/Feeds",
    "*/Library/Safari/Favicon Cache", "*/Library/Safari/Icons.db", "*/Library/Safari/Touch Icons Cache",
    "*/Library/Safari/WebpageIcons.db", "*/Library/Safari/HistoryIndex.sk", "*/Library/VoiceTrigger/SAT",
    "*/MailData/AvailableFeeds", "*/MailData/BackingStoreUpdateJournal", "*/MailData/Envelope Index",
    "*/MailData/Envelope Index-journal", "*/MailData/Envelope Index-shm", "*/MailData/Envelope Index-wal",
    // For whole drives:
    "/.DS_Store", "/.VolumeIcon.icns", "/.fseventsd", "/.vol", "/.file", "/.nofollow", "/.noresolve", "/System",
    "/bin", "/cores", "/dev", "/etc", "/home", "/macOS Install Data", "/mnt", "/net", "/private", "/sbin", "/tmp",
    "/usr", "/var",
};

// Not "/run": desktops mount removable disks below it.
constexpr const char* kExcludes[] = {
    "/proc", "/sys", "/dev", "/tmp", "/var/tmp", "/var/cache", "/swapfile", "/swap.img", "lost+found", "*/.cache",
    "*/.local/share/Trash", ".Trash-*",
};
// clang-format on

void fields(auto& plan, auto&& visit) {
  visit("skipDuringBackup", plan.skipDuringBackup);
  visit("skipIfNotMounted", plan.skipIfNotMounted);
  visit("skipTMExcludes", plan.skipTMExcludes);
  visit("allDrives", plan.allDrives);
  visit("useDiskIdentifier", plan.useDiskIdentifier);
  visit("backupFolderUUID", plan.backupFolderUUID);
  visit("name", plan.name);
  visit("ignoredRelativePaths", plan.ignoredRelativePaths);
  visit("wildcardExcludes", plan.wildcardExcludes);
  visit("regexExcludes", plan.regexExcludes);
  visit("blobStorageClass", plan.blobStorageClass);
  visit("localPath", plan.localPath);
  visit("localMountPoint", plan.localMountPoint);
  visit("vaultName", plan.vaultName);
  visit("vaultCreatedDate", plan.vaultCreatedDate);
  visit("plistDeletedDate", plan.plistDeletedDate);
  visit("diskIdentifier", plan.diskIdentifier);
  visit("relativePath", plan.relativePath);
}

}  // namespace

BackupFolderPlan BackupFolderPlan::fromJSON(const Json& json, std::string* misread) {
  BackupFolderPlan plan;
  fields(plan, ReadDocument{json, misread});
  if (const Json* drives = json::array(json, "excludedDrives")) plan.excludedDrives = *drives;
  return plan;
}

Json BackupFolderPlan::toJSON() const {
  Json json = {{"excludedDrives", excludedDrives}};
  fields(*this, WriteDocument{json});
  return json;
}

BackupFolderPlan BackupFolderPlan::allDrivesDefault() {
  BackupFolderPlan plan;
  plan.allDrives = true;
  plan.backupFolderUUID = stringWithRandomUUID();
  plan.name = "All Drives";
  plan.wildcardExcludes = defaultWildcardExcludes();
  plan.blobStorageClass = "STANDARD";
  return plan;
}

BackupFolderPlan BackupFolderPlan::userDataDefault(std::string diskIdentifier) {
  BackupFolderPlan plan = allDrivesDefault();
  plan.allDrives = false;
  plan.name = "All user data";
  plan.localPath = plan.relativePath = "/home";
  plan.localMountPoint = "/";
  plan.diskIdentifier = std::move(diskIdentifier);
  return plan;
}

std::string BackupFolderPlan::description() const {
  if (allDrives) return "All Drives";
  if (!useDiskIdentifier) return localPath.value_or("");
  return diskIdentifier.value_or("") + ":" + relativePath.value_or("");
}

std::vector<std::string> BackupFolderPlan::defaultWildcardExcludes() {
  return {std::begin(kExcludes), std::end(kExcludes)};
}

std::vector<std::string> BackupFolderPlan::macOSWildcardExcludes(Form form) {
  std::vector<std::string> patterns(std::begin(kMacOSExcludes), std::end(kMacOSExcludes));
  if (form == Form::agent) std::erase(patterns, "Caches");
  return patterns;
}

std::vector<std::string> BackupFolderPlan::macOSUserDataExcludes() {
  auto patterns = macOSWildcardExcludes(Form::client);
  patterns.erase(std::ranges::find(patterns, "/.DS_Store"), patterns.end());
  return patterns;
}

}  // namespace kiv
