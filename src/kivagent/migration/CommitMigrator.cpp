#include "kivagent/migration/CommitMigrator.h"

#include <algorithm>

#include "backupset/loader/BackupSetDBLoader.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/PropertyList.h"

namespace kiv {
namespace {

constexpr std::string_view kBuckets = "buckets";

// file://COMPUTER/PATH
std::optional<std::string> pathOfLocation(std::string_view location) {
  constexpr std::string_view kHost = "://";
  const size_t host = location.find(kHost);
  if (host == location.npos) return std::nullopt;
  const size_t path = location.find('/', host + kHost.size());
  if (path == location.npos) return std::nullopt;
  return std::string(location.substr(path));
}

std::optional<std::string> bucketXML(const Kiv5Commit& commit) {
  if (commit.bucketXMLData.empty()) return std::nullopt;
  const auto parsed = PropertyList::parse(bytesOf(commit.bucketXMLData));
  if (parsed && !commit.bucketXMLData.starts_with("bplist")) return commit.bucketXMLData;
  LOG_WARN("error parsing Kiv 5 commit's bucket XML: {}", parsed ? "it is binary" : parsed.error().description());
  return std::nullopt;
}

}  // namespace

Result<> CommitMigrator::migrate() {
  const MigrationJob& job = migration_.job();
  if (!job.encryptor) return fail(Encryptor::errorDomain, -1, "nil KeySet parameter");
  const KeySet& keySet = job.encryptor->keySet();
  job.log.writeLine("Creating backup records from Kiv 5 data (one-time operation)");
  const auto buckets = TRY(Kiv5Bucket::readAll(job.slfs, job.plan.planUUID, keySet, job.opDelegate));
  TRY(reportUnreadableBuckets(buckets));
  for (const Kiv5Bucket& bucket : buckets) {
    const std::string& uuid = bucket.bucketUUID;
    if (TRY(job.slfs.itemExistsAtRelativePath(migration_.paths().backupFolderInfo(uuid), job.opDelegate))) continue;
    TRY(migrateCommits(bucket, keySet));
    TRY(migration_.storeFolderInfo(
        {.uuid = uuid,
         .name = bucket.bucketName.value_or(lastPathComponent(bucket.localPath.value_or(""))),
         .storageClass = storageClass(bucket),
         .localMountPoint = bucket.localMountPoint,
         .localPath = bucket.localPath,
         .migratedFromKiv5 = true}));
  }
  TRY(migration_.finish(job.plan.kiv5UseS3IA ? "STANDARD_IA" : "STANDARD", "5.x"));
  job.log.writeLine("Finished creating backup records from Kiv 5 data");
  return {};
}

Result<> CommitMigrator::reportUnreadableBuckets(const std::vector<Kiv5Bucket>& buckets) {
  const MigrationJob& job = migration_.job();
  const auto items = TRY(job.slfs.itemsByNameInDirectoryWithRelativePath(
      fmt::format("{}/{}", migration_.paths().directory(), kBuckets), job.opDelegate));
  for (const auto& [name, item] : items)
    if (BackupSetPaths::isBackupSetUUID(name) &&
        std::ranges::find(buckets, name, &Kiv5Bucket::bucketUUID) == buckets.end())
      job.log.writeLine(fmt::format(
          "Unable to read the settings of Kiv 5 backup folder {}; can't create backup records from its data", name));
  return {};
}

// --- The chain of commits ---

Result<> CommitMigrator::migrateCommits(const Kiv5Bucket& bucket, const KeySet& keySet) {
  const MigrationJob& job = migration_.job();
  LOG_DEBUG("making BackupRecords for Kiv 5 bucket {}", bucket.bucketUUID);
  job.log.writeLine("Caching pack indexes from Kiv 5 data (one-time operation)");
  const auto cached =
      TRY(indexes_.cacheIndexes(storageLocation_, bucket, Kiv5CacheJob::opened(keySet), job.opDelegate));
  for (const Error& error : cached.packErrors) TRY(checkThatItIsLost(error));

  const auto repo = TRY(Kiv5Repo::open(job.slfs, bucket, keySet));
  std::set<std::string> seen;  // what is stored may lie, and lead round in circles
  std::set<Date> dates;        // records of one second would have one path
  for (auto key = TRY(repo->headBlobKey(job.opDelegate)); key && seen.insert(key->sha1).second;) {
    TRY(shouldContinue(job.opDelegate));
    auto commit = repo->commitWithBlobKey(*key, buffers_, job.opDelegate);
    if (!commit) {
      TRY(checkThatItIsLost(commit.error()));
      LOG_ERROR("error reading Kiv 5 commit {}: {}", key->description(), commit.error());
      const std::string name = fmt::format("Kiv 5 backup record #{} ({})", migration_.recordCount() + 1, key->sha1);
      job.log.writeLine(fmt::format("{}; can't continue creating backup records from Kiv 5 data for {} ({})",
                                    commit.error().isNotFound() ? name + " not found" : "Failed to read " + name,
                                    bucket.bucketName.value_or(""), bucket.bucketUUID));
      break;
    }
    BackupRecord record = backupRecord(*commit, bucket);
    while (!dates.insert(*record.creationDate).second) *record.creationDate -= std::chrono::seconds(1);
    TRY(migration_.storeRecord(record));
    migration_.didProcess(migration_.recordCount());
    key = std::move(commit->parentCommitBlobKey);
  }
  return {};
}

// A chain may only end early when the rest can't be had by anybody: what gets no record now will never have one, and
// clean-up removes its data.
Result<> CommitMigrator::checkThatItIsLost(const Error& error) const {
  const MigrationJob& job = migration_.job();
  TRY(BackupSetDBLoader::blameObject(error, job.slfs, job.plan.planUUID, job.opDelegate));
  // On a disk that was pulled out nothing is found either.
  const auto items =
      TRY(job.slfs.itemsByNameInDirectoryWithRelativePath(migration_.paths().directory(), job.opDelegate));
  if (!items.contains(std::string(kBuckets))) return fail(error);
  return {};
}

BackupRecord CommitMigrator::backupRecord(const Kiv5Commit& commit, const Kiv5Bucket& bucket) const {
  BackupRecord record{
      .isComplete = commit.isComplete,
      .copiedFromCommit = true,
      .version = commit.commitVersion,
      .computerOSType = Node::kMacOS,
      .kivVersion = commit.kivVersion,
      .backupFolderUUID = bucket.bucketUUID,
      .backupPlanUUID = migration_.job().plan.planUUID,
      .creationDate = dateFromSeconds(static_cast<double>(wholeSecondsSince1970(commit.creationDate.value_or(Date())))),
      .kiv5BucketXML = bucketXML(commit),
      .localPath = pathOfLocation(commit.location.value_or("")),
      .storageClass = storageClass(bucket),
      .kiv5TreeBlobKey = commit.treeBlobKey.toJSON(),
      .vaultName = bucket.vaultName};
  record.backupRecordErrors.emplace();
  constexpr int64_t kModerate = 3;
  for (const CommitFailedFile& file : commit.commitFailedFiles)
    record.backupRecordErrors->push_back(
        {.errorMessage = file.errorMessage, .localPath = file.path, .severity = kModerate});
  return record;
}

std::string CommitMigrator::storageClass(const Kiv5Bucket& bucket) const {
  if (bucket.storageType == BlobKey::kS3Glacier) return "GLACIER";
  if (bucket.storageType == BlobKey::kGlacier) return "GLACIER_VAULT";
  return migration_.job().plan.kiv5UseS3IA ? "STANDARD_IA" : "STANDARD";
}

}  // namespace kiv
