#include "kivagent/server/Kiv5Folders.h"

#include <fmt/format.h>

#include <algorithm>

#include "backupset/earlier/Kiv5KeySet.h"
#include "backupset/earlier/Kiv5Repo.h"
#include "backupset/format/BackupConfig.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/PlanKeySet.h"
#include "backupset/write/PackSetWriter.h"
#include "core/base/ZoLog.h"
#include "kivagent/server/Plans.h"
#include "kivagent/settings/AppInfo.h"
#include "platform/Computer.h"
#include "storage/s3/S3Service.h"

namespace kiv {
namespace {

// --- Keys ---

bool isSignOfWrongKeys(const Error& error) {
  constexpr int64_t kNoCommit = -20;  // wrong keys seemed to fit by chance, but gave no commit
  return error.code() == code::kWrongPassword || error.code() == kNoCommit;
}

// Reads the newest backup of some folder to try the keys. A damaged backup alone doesn't say that they are wrong.
Result<> checkKeys(KivServer& server, const StorageLocation& location, const StorageLocationFS& slfs,
                   const std::vector<Kiv5Bucket>& buckets, const KeySet& keySet, OpDelegate& opDelegate) {
  BufferSet buffers("keys of version 5");
  bool areSuspect = false;
  for (const Kiv5Bucket& bucket : buckets) {
    const auto repo = TRY(Kiv5Repo::open(slfs, bucket, keySet));
    const auto newest = repo->headBlobKey(&opDelegate);
    if (!newest && StorageLocationFS::couldNotRead(newest.error())) return fail(newest.error());
    if (!newest || !*newest) continue;
    const PackSetId trees = Kiv5Repo::packSets(bucket, slfs.storageLocationId()).front();
    TRY(server.kiv5Indexes.cacheIndex(location, trees, Kiv5CacheJob::opened(keySet), &opDelegate));
    const auto commit = repo->commitWithBlobKey(**newest, buffers, &opDelegate);
    if (commit) return {};
    if (!isSignOfWrongKeys(commit.error()) && !commit.error().isNotFound()) return fail(commit.error());
    areSuspect |= isSignOfWrongKeys(commit.error());
  }
  if (!areSuspect) return {};
  return fail(KivServer::errorDomain, code::kWrongPassword, "The encryption password is wrong");
}

// Version 5 has the same keys in a file of another form.
Result<KeySet> makeKeySet(KivServer& server, const StorageLocationFS& slfs, const BackupPlan& plan,
                          OpDelegate& opDelegate) {
  const auto stored = Secret::encryptionPasswordForBackupPlanDbId(*plan.planDbId);
  const std::string password = TRY(server.secrets.load(stored));
  KeySet keySet = TRY(kiv5KeySetWithPassword(slfs, plan.planUUID, password, &opDelegate));
  keySet.setDerivedEncryptionKey(KeySet::deriveEncryptionKeyWithRandomSalt(password));
  return keySet;
}

// The plan's key is saved before the set's key set, which can't be opened without it.
Result<> storeKeySet(KivServer& server, const StorageLocationFS& slfs, const BackupPlan& plan, const KeySet& keySet,
                     OpDelegate& opDelegate) {
  const BackupSetPaths paths(plan.planUUID);
  const Bytes file = TRY(keySet.encryptedRepresentation());
  TRY(server.secrets.saveKey(Secret::derivedEncryptionKeyForBackupPlanDbId(*plan.planDbId),
                             keySet.derivedEncryptionKey()));
  const auto lockUntil = UploadOptions{plan.objectLockDays, plan.objectLockUpdateIntervalDays}.lockUntil();
  TRY(slfs.createFile(file, paths.keySetCopy(now()), {}, {}, nullptr, &opDelegate));
  return CachedFile(slfs, plan.planUUID, paths.keySet()).writeData(file, lockUntil, &opDelegate);
}

// --- Configuration ---

// Returns how version 5 has cut the set's files. Cut in another way, all of them would be stored again.
Result<int32_t> chunkerVersion(KivServer& server, const StorageLocationFS& slfs, const std::string& computerUUID,
                               OpDelegate& opDelegate) {
  constexpr AppVersion kFirstWithVersion2{5, 3};
  const auto path = fmt::format("/{}/chunker_version.dat", computerUUID);
  const auto file = slfs.contentsOfFileAtRelativePath(path, nullptr, &opDelegate);
  if (file && file->size() < 4) return failure(path + " is damaged");
  if (file) return static_cast<int32_t>((*file)[0] << 24 | (*file)[1] << 16 | (*file)[2] << 8 | (*file)[3]);
  if (!file.error().isNotFound()) return fail(file.error());

  const auto info = AppInfo::load(server.constants.applicationSupportDir);
  const auto versions = info ? info->allAppVersions() : fail(info.error());
  if (!versions) LOG_ERROR("error reading app_info.json: {}", versions.error());
  const bool isOld = versions && std::ranges::any_of(*versions, [&](const auto& v) { return v < kFirstWithVersion2; });
  return isOld ? 1 : 2;
}

Result<> storeConfig(KivServer& server, const StorageLocationFS& slfs, const BackupPlan& plan,
                     const std::vector<Kiv5Bucket>& buckets, OpDelegate& opDelegate) {
  const BackupSetPaths paths(plan.planUUID);
  if (TRY(slfs.itemExistsAtRelativePath(paths.backupConfig(), &opDelegate))) return {};
  BackupConfig config{.blobStorageClass = "unused",
                      .blobIdentifierType = BackupConfig::kSHA1,
                      .maxPackedItemLength = 65'536,
                      .computerName = Computer::name(),
                      .backupName = plan.name.value_or(""),
                      .isEncrypted = true,
                      .additionalUnpackedBlobDirs = {paths.directory() + "/objects"}};
  config.chunkerVersion = TRY(chunkerVersion(server, slfs, plan.planUUID, opDelegate));
  config.containsGlacierArchives = std::ranges::count(buckets, BlobKey::kGlacier, &Kiv5Bucket::storageType) > 0;
  TRY(slfs.createFile(bytesOf(json::writeIndented(config.toJSON())), paths.backupConfig(), {}, {}, nullptr,
                      &opDelegate));
  return {};
}

// --- Folders ---

void addExclude(BackupFolderPlan& folder, const Kiv5BucketExclude& exclude) {
  if (!exclude.text) return;
  switch (exclude.excludeType) {
    case Kiv5BucketExclude::kEquals:
      return folder.wildcardExcludes.push_back(*exclude.text);
    case Kiv5BucketExclude::kContains:
      return folder.wildcardExcludes.push_back("*" + *exclude.text + "*");
    case Kiv5BucketExclude::kBeginsWith:
      return folder.wildcardExcludes.push_back(*exclude.text + "*");
    case Kiv5BucketExclude::kEndsWith:
      return folder.wildcardExcludes.push_back("*" + *exclude.text);
    case Kiv5BucketExclude::kRegularExpression:
      return folder.regexExcludes.push_back(*exclude.text);
    default:
      return;
  }
}

BackupFolderPlan folderPlan(const Kiv5Bucket& bucket, bool usesS3IA) {
  BackupFolderPlan folder{.skipDuringBackup = bucket.skipDuringBackup,
                          .skipIfNotMounted = bucket.skipIfNotMounted,
                          .skipTMExcludes = bucket.excludeItemsWithTimeMachineExcludeMetadataFlag,
                          .backupFolderUUID = bucket.bucketUUID,
                          .name = bucket.bucketName,
                          .localPath = bucket.localPath,
                          .localMountPoint = bucket.localMountPoint,
                          .vaultName = bucket.vaultName,
                          .vaultCreatedDate = bucket.vaultCreatedDate,
                          .plistDeletedDate = bucket.plistDeletedDate};
  for (const std::string& path : bucket.ignoredRelativePaths)
    folder.ignoredRelativePaths.push_back(path.starts_with('/') ? path : "/" + path);
  for (const Kiv5BucketExclude& exclude : bucket.bucketExcludes) addExclude(folder, exclude);
  const bool isStandard = bucket.storageType == BlobKey::kStandard || bucket.storageType == 0;
  folder.blobStorageClass = !isStandard ? "GLACIER" : usesS3IA ? "STANDARD_IA" : "STANDARD";
  return folder;
}

// Version 5 had the bucket move its objects to another storage class. Now each object is stored in its final class.
Result<> removeLifecycleRules(KivServer& server, const StorageLocation& location, const std::string& computerUUID,
                              OpDelegate& opDelegate) {
  const std::string secret =
      TRY(server.secrets.load(Secret::passwordForStorageLocationDbId(location.dbId.value_or(0))));
  const S3Service service(location, secret, server.cloud, {});
  const std::string bucket = S3Service::bucketOfPath(location.path.value_or(""));
  LifecycleConfiguration configuration = TRY(service.lifecycleOfBucket(bucket, &opDelegate));
  bool isChanged = false;
  for (const auto& [id, prefix] : configuration.rules()) {
    if (!id.starts_with("Kiv IA ") || prefix != computerUUID + "/") continue;
    configuration.removeRule(id);
    isChanged = true;
  }
  if (!isChanged) return {};
  return service.setLifecycle(configuration, bucket, &opDelegate);
}

}  // namespace

Result<std::vector<Kiv5Bucket>> readKiv5Buckets(KivServer& server, const StorageLocation& location,
                                                const StorageLocationFS& slfs, const std::string& computerUUID,
                                                const KeySet& keySet, OpDelegate& opDelegate) {
  if (keySet.encryptionVersion() == 1 && keySet.blobIdSalt().empty())
    return failure(fmt::format("/{}/salt is missing: without it nothing can be added to the set", computerUUID));
  auto buckets = TRY(Kiv5Bucket::readAll(slfs, computerUUID, keySet, &opDelegate));
  if (keySet.encryptionVersion() == 1) TRY(checkKeys(server, location, slfs, buckets, keySet, opDelegate));
  return buckets;
}

Result<BackupPlan> addKiv5Buckets(KivServer& server, int64_t planDbId, OpDelegate& opDelegate) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  LOG_INFO("loading Kiv 5 folder settings for backup plan {}", plan.planUUID);
  StorageLocation location = TRY(server.locations.storageLocationWithDbId(plan.storageLocationDbId.value_or(0)));
  const auto slfs = TRY(StorageLocationFS::open(location, server.storage, &opDelegate,
                                                {.tempRelativePath = BackupSetPaths(plan.planUUID).temp()}));

  auto keySet = openPlanKeySet(slfs, plan.planUUID, planDbId, server.secrets, &opDelegate);
  const bool isMissing = !keySet && keySet.error().isNotFound();
  if (isMissing) keySet = makeKeySet(server, slfs, plan, opDelegate);
  if (!keySet) return fail(keySet.error());
  const auto buckets = TRY(readKiv5Buckets(server, location, slfs, plan.planUUID, *keySet, opDelegate));
  if (isMissing) TRY(storeKeySet(server, slfs, plan, *keySet, opDelegate));
  // From now on, this password would count as a new one.
  TRY(server.secrets.deleteExisting(Secret::encryptionPasswordForBackupPlanDbId(planDbId)));
  TRY(storeConfig(server, slfs, plan, buckets, opDelegate));

  if (location.providerType == "s3")
    if (const auto removed = removeLifecycleRules(server, location, plan.planUUID, opDelegate); !removed)
      LOG_ERROR("error deleting Kiv 5 lifecycle policies: {}", removed.error());
  const BackupPlan changed = TRY(server.plans.changeBackupPlan(planDbId, [&](BackupPlan& saved) {
    for (const Kiv5Bucket& bucket : buckets) {
      const auto [folder, isNew] =
          saved.backupFolderPlansByUUID.emplace(bucket.bucketUUID, folderPlan(bucket, saved.kiv5UseS3IA));
      if (isNew) LOG_INFO("added backup folder {} to plan {}", folder->second.localPath.value_or(""), saved.planUUID);
    }
    saved.needsKiv5Buckets = false;
  }));
  tellClients(server, changed);
  return changed;
}

Result<BackupPlan> addKiv5Buckets(KivServer& server, int64_t planDbId) {
  const BackupPlan plan = TRY(server.plans.backupPlanWithDbId(planDbId));
  const auto lease = TRY(waitForBackupSet(server, plan.storageLocationDbId.value_or(0), plan.planUUID));
  return addKiv5Buckets(server, planDbId, server.opDelegate());
}

}  // namespace kiv
