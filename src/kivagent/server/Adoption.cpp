#include "kivagent/server/Adoption.h"

#include <fmt/format.h>

#include <algorithm>

#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/earlier/SnapshotList.h"
#include "backupset/format/BackupSetPaths.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Cryptors.h"
#include "core/crypto/Random.h"
#include "kivagent/server/BackupSets.h"
#include "kivagent/server/Kiv5Folders.h"
#include "kivagent/server/Plans.h"
#include "model/S3Regions.h"

namespace kiv {
namespace {

// A set to be taken over, as far as it has been opened.
struct FoundSet : OpenedLocation {
  std::string uuid;
  BackupSetPaths paths;
  std::string encryptionPassword;
  bool mustBeEncrypted;
  SecretBytes encryptionKey;
  std::unique_ptr<Decryptor> decryptor;  // null for a set that is not encrypted
};

// Opens a key set of today's form, which version 6.0 has, too.
Result<> openKeySet(KivServer& server, FoundSet& set) {
  auto keySet = openPlanKeySet(set.slfs, set.uuid, {}, server.secrets, &server.opDelegate(), set.encryptionPassword);
  if (!keySet && keySet.error().isNotFound()) return set.mustBeEncrypted ? Result<>(fail(plainSetError())) : Result<>();
  if (keySet) set.encryptionKey = keySet->derivedEncryptionKey();
  std::tie(std::ignore, set.decryptor) = TRY(cryptorsFor(std::move(keySet)));
  return {};
}

// --- Today's sets ---

Result<Json> readPlanJSON(KivServer& server, const FoundSet& set) {
  auto file = set.slfs.contentsOfFileAtRelativePath(set.paths.backupPlan(), nullptr, &server.opDelegate());
  const bool isMissing = !file && file.error().isNotFound();
  if (!file && !isMissing) return fail(file.error());
  if (file && !set.decryptor && textOf(*file).starts_with(envelope::kMagic))
    return failure("backupplan.json is encrypted but encryptedkeyset.dat file is missing");
  if (file && set.decryptor) file = set.decryptor->decrypt(*file, true);
  const auto json = file ? json::parse(*file) : fail(file.error());
  if (json && json->is_object()) return json;
  // The newest record has the plan, too.
  auto plan = BackupRecordReader(set.slfs, set.uuid, set.decryptor.get())
                  .backupPlanJSONFromLatestBackupRecord(&server.opDelegate());
  if (plan || isMissing) return plan;
  return failure("Failed to parse backupplan.json file: " + (json ? "not an object" : json.error().description()));
}

Result<BackupPlan> planOfCurrentSet(KivServer& server, FoundSet& set) {
  TRY(openKeySet(server, set));
  BackupPlan plan = BackupPlan::fromJSON(TRY(readPlanJSON(server, set)));
  // The plan's UUID decides where this agent writes.
  if (plan.planUUID != set.uuid)
    return failure(fmt::format("The plan in backup set {} is that of another one: {:?}", set.uuid, plan.planUUID));
  if (plan.isEncrypted && !set.decryptor) return failure("encryptedkeyset.dat file is missing");
  plan.objectLockAvailable = set.location.s3BucketVersioningIsOn.value_or(false);
  if (const auto isEnabled = set.slfs.isObjectLockEnabled(); isEnabled.has_value())
    plan.objectLockAvailable = *isEnabled;
  else
    LOG_INFO("error checking for object lock availability: {}", isEnabled.error());
  return plan;
}

// --- Version 6.0 ---

std::vector<BackupFolderPlan> kiv60Folders(const Snapshot& snapshot) {
  const Json& plan = snapshot.planJSON;
  BackupFolderPlan common{.skipTMExcludes = json::truth(plan, "skipTMExcludes").value_or(false),
                          .useDiskIdentifier = true,
                          .blobStorageClass = json::text(plan, "blobStorageClass").value_or("STANDARD")};
  ReadDocument{plan}("excludeRules", common.wildcardExcludes);
  if (json::integer(plan, "filesOption") == 1) {
    common.name = "All Drives";
    common.allDrives = true;
    return {common};
  }
  std::vector<std::string> selectedKeys;
  ReadDocument{plan}("selectedKeys", selectedKeys);
  const auto share = json::text(plan, "smbPath");
  std::vector<BackupFolderPlan> folders;
  for (const std::string& key : selectedKeys) {
    // A path may have colons of its own.
    const size_t colon = std::min(key.find(':'), key.size());
    const std::string disk = key.substr(0, colon), path = key.substr(std::min(colon + 1, key.size()));
    const auto volume = snapshot.snapshotVolumesByDiskIdentifier.find(disk);
    BackupFolderPlan& folder = folders.emplace_back(common);
    folder.name = lastPathComponent(path);
    if (share) {
      folder.useDiskIdentifier = false;
      folder.localMountPoint = share;
      folder.localPath = *share + path;
    } else {
      folder.diskIdentifier = disk;
      folder.relativePath = path;
      if (volume != snapshot.snapshotVolumesByDiskIdentifier.end()) {
        folder.localMountPoint = volume->second.mountPoint;
        folder.localPath = stringByAppendingPathComponent(volume->second.mountPoint.value_or(""), path);
        folder.volumeName = volume->second.name;
      }
    }
  }
  return folders;
}

Result<> saveKiv60Share(KivServer& server, const Json& plan) {
  const auto path = json::text(plan, "smbPath");
  if (!path || json::integer(plan, "filesOption") == 1) return {};
  const auto known = server.networkVolumes.existing(*path);
  if (known) return {};
  if (!known.error().isNotFound()) return fail(known.error());
  return server.networkVolumes.save(
      {.uncPath = *path, .username = json::text(plan, "smbUsername"), .password = json::text(plan, "smbPassword")});
}

Result<BackupPlan> planOfKiv60Set(KivServer& server, FoundSet& set) {
  TRY(openKeySet(server, set));
  const auto snapshots = TRY(SnapshotList::read(set.slfs, set.uuid, set.decryptor.get(), 1, &server.opDelegate()));
  const Snapshot* const newest = snapshots.newestSnapshot();
  const BackupPlan defaults = BackupPlan::withDefaults();
  if (!newest || !json::text(newest->planJSON, "planUUID")) {
    LOG_WARN("missing backup plan info in latest snapshot; using default backup plan");
    return defaults;
  }
  LOG_INFO("found backup plan in latest snapshot");
  // The snapshot's plan has today's names, but lacks folders and newer settings.
  BackupPlan plan = BackupPlan::fromJSON(newest->planJSON);
  plan.version = defaults.version;
  plan.objectLockUpdateIntervalDays = defaults.objectLockUpdateIntervalDays;
  for (BackupFolderPlan& folder : kiv60Folders(*newest)) {
    folder.backupFolderUUID = stringWithRandomUUID();
    plan.backupFolderPlansByUUID.emplace(folder.backupFolderUUID, std::move(folder));
  }
  TRY(saveKiv60Share(server, newest->planJSON));
  return plan;
}

// --- Version 5 ---

std::string nameOfKiv5Plan(const StorageLocation& location) {
  const std::string_view type = location.providerType;
  if (type == "s3") {
    const AWSRegion* const region = AWSRegion::regionWithName(location.regionName.value_or(""));
    return region ? fmt::format("To AWS {}", region->shortDisplayName()) : "To AWS";
  }
  if (type == "sftp" || type == "s3compatible") return "To " + location.hostname.value_or("");
  if (type == "folder") return "To " + lastPathComponent(location.path.value_or(""));
  if (type == "googledrive") return "To Google Drive Storage";
  const Provider& provider = location.provider();
  if (provider.type.empty() || provider.isPremium || type == "pcloud") return "Backup Plan";
  return fmt::format("To {}", provider.displayName);
}

Result<BackupPlan> planOfKiv5Set(KivServer& server, const FoundSet& set, PasswordCheck check) {
  if (set.encryptionPassword.empty())
    return fail(KivServer::errorDomain, code::kWrongPassword, "missing password for " + set.uuid);
  if (check == PasswordCheck::now) {
    OpDelegate& opDelegate = server.opDelegate();
    const KeySet keySet =
        TRY(openKiv5KeySet(set.slfs, set.uuid, {}, server.secrets, &opDelegate, set.encryptionPassword));
    TRY(readKiv5Buckets(server, set.location, set.slfs, set.uuid, keySet, opDelegate));
  }
  BackupPlan plan = BackupPlan::withDefaults();
  plan.name = nameOfKiv5Plan(set.location);
  plan.backupFolderPlansByUUID.clear();
  plan.needsKiv5Buckets = true;
  return plan;
}

// A plan doesn't say on what system it was made. "/System" exists only on Macs, and only plans of Macs exclude all of
// the other directories.
bool isOfMac(const BackupFolderPlan& folder) {
  const auto excludes = [&](const char* path) { return std::ranges::count(folder.wildcardExcludes, path) > 0; };
  return excludes("/System") || (excludes("/home") && excludes("/etc") && excludes("/usr") && excludes("/var"));
}

}  // namespace

// --- Adoption ---

Result<FoundPlan> findPlan(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                           const std::string& encryptionPassword, PasswordCheck check) {
  if (!BackupSetPaths::isBackupSetUUID(backupSetUUID))
    return failure(fmt::format("not the UUID of a backup set: {:?}", backupSetUUID));
  auto opened = TRY(server.openLocation(storageLocationDbId));
  if (!opened.location.active) return failure("The storage location has been deleted.");
  TRY(server.plans.validateNoActiveBackupPlan(backupSetUUID, storageLocationDbId));
  FoundSet set{std::move(opened), backupSetUUID, BackupSetPaths(backupSetUUID), encryptionPassword,
               check == PasswordCheck::now && !encryptionPassword.empty()};
  const auto items = TRY(set.slfs.itemsByNameInDirectoryWithRelativePath(set.paths.directory(), &server.opDelegate()));
  FoundPlan found;
  switch (versionOfBackupSet(items)) {
    case BackupSetVersion::today:
      found.plan = TRY(planOfCurrentSet(server, set));
      break;
    case BackupSetVersion::version60:
      found.plan = TRY(planOfKiv60Set(server, set));
      break;
    case BackupSetVersion::version5:
      found.plan = TRY(planOfKiv5Set(server, set, check));
      found.kiv5Password = encryptionPassword;
      break;
    case BackupSetVersion::none:
      return failure(fmt::format("Cannot adopt: unrecognized or empty backup set {} at {}", backupSetUUID,
                                 set.location.displayDescription()));
  }
  found.encryptionKey = std::move(set.encryptionKey);
  BackupPlan& plan = found.plan;
  plan.active = true;
  plan.managed = false;
  plan.planDbId.reset();
  plan.planUUID = backupSetUUID;
  plan.storageLocationDbId = storageLocationDbId;
  plan.isEncrypted = set.decryptor || !found.kiv5Password.empty();
  TRY(takeFolderUUIDs(plan));
  for (auto& [uuid, folder] : plan.backupFolderPlansByUUID) {
    if (isOfMac(folder)) adaptMacFolder(folder);
    // It may have had a partition of its own, and none here. At other mount points, a disk may only be away.
    if (folder.localMountPoint == "/home" && !server.volumes.volumeForMountPoint("/home"))
      folder.localMountPoint.reset();
  }
  return found;
}

Result<BackupPlan> insertFoundPlan(KivServer& server, const FoundPlan& found) {
  // Two plans for one set would remove each other's data. This lease keeps out only another adoption.
  const int64_t locationDbId = found.plan.storageLocationDbId.value_or(0);
  const auto lease = server.locks.tryLease(locationDbId, BackupSetPaths(found.plan.planUUID).backupPlan());
  if (!lease) return failure("The backup set is being adopted already.");
  TRY(server.plans.validateNoActiveBackupPlan(found.plan.planUUID, locationDbId));
  return server.plans.insertBackupPlan(found.plan, [&](int64_t dbId) -> Result<> {
    const SecretStore& secrets = server.secrets;
    if (found.smtpPassword) TRY(secrets.save(Secret::smtpPasswordForBackupPlanDbId(dbId), *found.smtpPassword));
    if (!found.kiv5Password.empty())
      return secrets.save(Secret::encryptionPasswordForBackupPlanDbId(dbId), found.kiv5Password);
    if (found.encryptionKey.empty()) return {};
    return secrets.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(dbId), found.encryptionKey);
  });
}

Result<BackupPlan> adoptBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                  const std::string& encryptionPassword) {
  const FoundPlan found =
      TRY(findPlan(server, storageLocationDbId, backupSetUUID, encryptionPassword, PasswordCheck::now));
  return insertFoundPlan(server, found);
}

// --- Giving back ---

// The backups of today and the present password go. So version 5 must be able to read its own newest ones with the
// password that it had: clean-up may have removed their data, and another password may have been set since.
static Result<> checkVersion5CanRead(KivServer& server, const StorageLocation& location, const StorageLocationFS& slfs,
                                     const std::string& computerUUID, const std::string& password) {
  OpDelegate& opDelegate = server.opDelegate();
  const KeySet keySet = TRY(kiv5KeySetWithPassword(slfs, computerUUID, password, &opDelegate));
  BufferSet buffers("giving back");
  for (const Kiv5Bucket& bucket : TRY(readKiv5Buckets(server, location, slfs, computerUUID, keySet, opDelegate))) {
    const PackSetId trees = Kiv5Repo::packSets(bucket, slfs.storageLocationId()).front();
    TRY(server.kiv5Indexes.cacheIndex(location, trees, Kiv5CacheJob::opened(keySet), &opDelegate));
    const auto repo = TRY(Kiv5Repo::open(slfs, bucket, keySet));
    const auto newest = TRY(repo->headBlobKey(&opDelegate));
    if (!newest) continue;  // no backup
    const auto commit = repo->commitWithBlobKey(*newest, buffers, &opDelegate);
    const auto tree = commit ? repo->treeWithBlobKey(commit->treeBlobKey, buffers, &opDelegate) : fail(commit.error());
    if (!tree)
      return failure(fmt::format("The set is not given back, because version 5 could not read its newest backup of "
                                 "{}: {}. Without a password, nothing is checked.",
                                 bucket.localPath.value_or(""), tree.error().description()));
  }
  return {};
}

Result<> revertBackupSetToKiv5(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                               const std::optional<std::string>& encryptionPassword) {
  constexpr std::string_view kReverterErrorDomain = "BackupSetReverterErrorDomain";
  constexpr const char* kAdded[] = {"backupconfig.json", "backupplan.json",  "encryptedkeyset.dat",
                                    "keyset_history",    "snapshots",        "blobs",
                                    "blobpacks",         "treepacks",        "backupfolders.json",
                                    "backupfolders",     "standardobjects",  "standardiaobjects",
                                    "onezoneiaobjects",  "s3glacierobjects", "s3deeparchiveobjects"};
  if (!BackupSetPaths::isBackupSetUUID(backupSetUUID))
    return fail(kReverterErrorDomain, -1, fmt::format("not the UUID of a backup set: {:?}", backupSetUUID));
  const auto lease = server.locks.tryLease(storageLocationDbId, backupSetUUID);
  if (!lease) return failure("Another job is using the backup data. Please try again when it has ended.");
  if (server.recordsInUse.containsAnyOf(storageLocationDbId, backupSetUUID))
    return failure("The backup set is in use by a restore or a download.");
  if (TRY(activePlanDbId(server, storageLocationDbId, backupSetUUID)))
    return failure("A backup plan writes this backup set. Please delete the plan first.");

  const auto [location, slfs] = TRY(server.openLocation(storageLocationDbId));
  if (location.managed) return failure("This data belongs to a managed storage location and cannot be deleted here.");
  const std::string directory = BackupSetPaths(backupSetUUID).directory();
  const auto items = TRY(slfs.itemsByNameInDirectoryWithRelativePath(directory, &server.opDelegate()));
  if (!items.contains("buckets") || !items.contains("bucketdata"))
    return fail(kReverterErrorDomain, -1, "Does not appear to be an Kiv 5 backup set. Not deleting any files.");
  if (encryptionPassword) TRY(checkVersion5CanRead(server, location, slfs, backupSetUUID, *encryptionPassword));
  for (const auto& [name, item] : items)
    LOG_INFO("revert: found {}/{}{}", directory, name, item.isDirectory ? "/" : "");

  const auto removeFile = [&](const std::string& path, const Item&) {
    return slfs.removeFileAtRelativePath(path, {}, &server.opDelegate());
  };
  Result<> reverted;
  for (const char* name : kAdded) {
    const auto found = items.find(name);
    if (!reverted || found == items.end()) continue;
    const std::string path = stringByAppendingPathComponent(directory, name);
    reverted = found->second.isDirectory ? slfs.removeDirectoryTree(path, removeFile, &server.opDelegate())
                                         : removeFile(path, found->second);
  }
  // The cache goes even if only a part was removed: the index would take removed packs for stored.
  TRY(CachedFile::removeCacheDirForStorageLocationDbId(storageLocationDbId, backupSetUUID));
  return reverted;
}

}  // namespace kiv
