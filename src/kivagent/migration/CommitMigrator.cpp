/*
 * Turns the Kiv 5 buckets of a plan into backup folders, and the commits of each bucket's chain
 * into backup records. The buckets are taken one by one: the pack index is cached first, then the
 * chain is walked from the head through the parents, and the folder's info is stored after the
 * records. The Folder struct carries the state of one walk: names seen, dates used and, once the
 * chain is broken, all commits that could be found without it. A bucket that fails is usually
 * reported and left to the next run, and finish() names such buckets at the very end.
 */
#include "kivagent/migration/CommitMigrator.h"

#include "backupset/earlier/Kiv5Commits.h"
#include "backupset/loader/BackupSetDBLoader.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/PropertyList.h"

namespace kiv {
namespace {

// Takes the path out of file://COMPUTER/PATH.
std::optional<std::string> pathOfLocation(std::string_view location) {
  constexpr std::string_view kHost = "://";
  const size_t host = location.find(kHost);
  if (host == location.npos) return std::nullopt;
  const size_t path = location.find('/', host + kHost.size());
  if (path == location.npos) return std::nullopt;
  return std::string(location.substr(path));
}

// The commit's date in whole seconds, as records have it.
Date creationDate(const Kiv5Commit& commit) {
  // A commit without a date gets that of a default Date, so there is always a value. Fractions are
  // cut because dates are compared for equality in Folder::dates and moved by whole seconds.
  return dateFromSeconds(static_cast<double>(wholeSecondsSince1970(commit.creationDate.value_or(Date()))));
}

// Gives the XML unchanged, and only if it parses as a text property list. Empty data give none
// silently, damaged or binary data with a warning; the record is then made without it.
std::optional<std::string> bucketXML(const Kiv5Commit& commit) {
  if (commit.bucketXMLData.empty()) return std::nullopt;
  const auto parsed = PropertyList::parse(bytesOf(commit.bucketXMLData));
  if (parsed && !commit.bucketXMLData.starts_with("bplist")) return commit.bucketXMLData;
  LOG_WARN("error parsing Kiv 5 commit's bucket XML: {}", parsed ? "it is binary" : parsed.error().description());
  return std::nullopt;
}

}  // namespace

// What is needed to walk the chain of one folder.
struct CommitMigrator::Folder {
  const Kiv5Bucket& bucket;
  std::unique_ptr<Kiv5Repo> repo;
  std::optional<std::map<std::string, Kiv5Commit>> allCommits;  // by name; only read when the chain is broken
  std::set<std::string> seen;                                   // commits by name: a damaged chain may be a circle
  std::set<Date> dates;                                         // records of one second would have one path
};

Result<> CommitMigrator::migrate() {
  const MigrationJob& job = migration_.job();
  if (!job.encryptor) return fail(Encryptor::errorDomain, -1, "nil KeySet parameter");
  job.log.writeLine("Creating backup records from Kiv 5 data (one-time operation)");
  const auto buckets = TRY(Kiv5Bucket::readAll(job.slfs, job.plan.planUUID, job.encryptor->keySet(), job.opDelegate));
  const auto leftBefore = TRY(migration_.unfinishedFolders());
  std::set<std::string> left;
  for (const Kiv5Bucket& bucket : buckets) {
    const std::string& uuid = bucket.bucketUUID;
    // If a migration has got to its end before, only the buckets on its list are still to do: with
    // B on the list, A is skipped. Without such a list, a bucket is done once its
    // backupfolder.json exists, which migrateFolder() writes last.
    const bool isDone =
        leftBefore ? !leftBefore->contains(uuid)
                   : TRY(job.slfs.itemExistsAtRelativePath(migration_.paths().backupFolderInfo(uuid), job.opDelegate));
    if (isDone) continue;
    const auto migrated = migrateFolder(bucket);
    if (migrated) continue;
    const Error& error = migrated.error();
    // If blameObject() returns an error, the whole migration ends here and finish() is not
    // reached. Otherwise only this bucket is put off and the loop goes on.
    TRY(BackupSetDBLoader::blameObject(error, job.slfs, job.plan.planUUID, job.opDelegate));
    job.errorOccurred(error.errorWithModifiedDescription(
        fmt::format("The Kiv 5 backups of {} ({}) can't be read now; the next run tries again: {}",
                    bucket.localPath.value_or(""), uuid, error.description())));
    left.insert(uuid);
  }
  // Reached even when buckets were left out. Their UUIDs go into the file, and make isDone false
  // for them in the next run.
  TRY(migration_.finish(job.plan.kiv5UseS3IA ? "STANDARD_IA" : "STANDARD", "5.x", left));
  job.log.writeLine("Finished creating backup records from Kiv 5 data");
  return {};
}

// The order matters. The index must be there before commits are read from packs, and the folder's
// info may be stored only after the walk has ended well: a run that was broken off takes an
// existing info as proof that the bucket is done.
Result<> CommitMigrator::migrateFolder(const Kiv5Bucket& bucket) {
  LOG_DEBUG("making BackupRecords for Kiv 5 bucket {}", bucket.bucketUUID);
  migration_.job().log.writeLine("Caching pack indexes from Kiv 5 data (one-time operation)");
  TRY(cacheIndexes(bucket, false));
  Folder folder{.bucket = bucket,
                .repo = TRY(Kiv5Repo::open(migration_.job().slfs, bucket, migration_.job().encryptor->keySet()))};
  TRY(migrateCommits(folder));
  return migration_.storeFolderInfo(
      {.uuid = bucket.bucketUUID,
       .name = bucket.bucketName.value_or(lastPathComponent(bucket.localPath.value_or(""))),
       .storageClass = storageClass(bucket),
       .localMountPoint = bucket.localMountPoint,
       .localPath = bucket.localPath,
       .migratedFromKiv5 = true});
}

// Only the first pack set is cached, the one in which readCommit() looks for commits. It passes
// true for anew when a commit is missing from the index, since that may be out of date.
Result<> CommitMigrator::cacheIndexes(const Kiv5Bucket& bucket, bool anew) {
  const MigrationJob& job = migration_.job();
  const PackSetId trees = Kiv5Repo::packSets(bucket, job.slfs.storageLocationId()).front();
  TRY(indexes_.cacheIndex(storageLocation_, trees, Kiv5CacheJob::opened(job.encryptor->keySet()), job.opDelegate, {},
                          anew));
  return {};
}

// --- The chain of commits ---

Result<> CommitMigrator::migrateCommits(Folder& folder) {
  const MigrationJob& job = migration_.job();
  auto head = folder.repo->headBlobKey(job.opDelegate);
  // A head that can't be read now fails the bucket, so that the next run tries again. After
  // another error, or without a head, the walk starts with no key and newestOtherCommit() chooses
  // where to begin.
  if (!head && StorageLocationFS::couldNotRead(head.error())) return fail(head.error());
  if (!head) LOG_ERROR("{}", head.error());
  for (auto key = std::move(head).value_or(std::nullopt);;) {
    TRY(shouldContinue(job.opDelegate));
    // A name that was seen before is not read again. If a parent leads back to an earlier commit,
    // the walk leaves the circle and goes on with a commit not seen yet, so it comes to an end.
    auto commit = key && folder.seen.insert(key->sha1).second ? TRY(readCommit(folder, *key)) : std::nullopt;
    if (!commit) {
      // Only this commit is lost, not the ones before it.
      key = TRY(newestOtherCommit(folder));
      if (!key) return {};
      continue;
    }
    // A date that is taken moves back second by second: with 100 and 99 in use, another commit of
    // 100 gets 98. A later run over the same chain comes to the same dates, so storeRecord()
    // recognizes what is already stored.
    BackupRecord record = backupRecord(*commit, folder.bucket);
    while (!folder.dates.insert(*record.creationDate).second) *record.creationDate -= std::chrono::seconds(1);
    TRY(migration_.storeRecord(record));
    migration_.didProcess(migration_.recordCount());
    // A commit without a parent is the regular end. Other commits are looked for only where the
    // chain breaks.
    if (!commit->parentCommitBlobKey) return {};
    key = std::move(commit->parentCommitBlobKey);
  }
}

// Gives none when the commit is lost: no pack has it, or it is damaged. A commit that can't be read now is an error:
// without a record now it would never get one, and clean-up would remove its data.
Result<std::optional<Kiv5Commit>> CommitMigrator::readCommit(Folder& folder, const BlobKey& key) {
  const MigrationJob& job = migration_.job();
  const auto read = [&] { return folder.repo->commitWithBlobKey(key, buffers_, job.opDelegate); };
  // As long as the chain holds, commits come from the packs. Once allCommits is filled, the packs
  // are not tried again for this folder and the map alone decides.
  if (!folder.allCommits) {
    auto commit = read();
    // Not found may only mean that the cached index doesn't know the pack, so the index is made
    // anew and the commit read once more.
    if (!commit && (commit.error().isNotFound() || commit.error().code() == kNoPackRecord)) {
      TRY(cacheIndexes(folder.bucket, true));
      commit = read();
    }
    if (commit) return commit;
    if (StorageLocationFS::couldNotRead(commit.error())) {
      // If the pack was cut short, it can still be read as a whole, and the commit is lost. Otherwise this fails, too.
      const BlobLoc place = TRY(folder.repo->treeBlobLoc(key));
      // The content is dropped; only whether the file can be read counts. If not, the error ends
      // the work on this bucket for now, instead of letting the commit pass as lost.
      TRY(job.slfs.contentsOfFileAtRelativePath(*place.relativePath, nullptr, job.opDelegate));
    }
    LOG_ERROR("error reading Kiv 5 commit {}: {}", key.description(), commit.error());
    TRY(readAllCommits(folder));
  }
  const auto found = folder.allCommits->find(key.sha1);
  if (found != folder.allCommits->end()) return found->second;
  // The number goes on over all buckets: after 41 records, the lost one is called #42. The loss is
  // reported, but returned as none and not as an error, so that migrateCommits() can go on behind
  // the gap.
  job.errorOccurred(Error(errorDomain, -1,
                          fmt::format("Kiv 5 backup record #{} ({}) of {} ({}) is lost", migration_.recordCount() + 1,
                                      key.sha1, folder.bucket.bucketName.value_or(""), folder.bucket.bucketUUID)));
  return std::nullopt;
}

Result<> CommitMigrator::readAllCommits(Folder& folder) {
  const MigrationJob& job = migration_.job();
  auto commits =
      TRY(readAllKiv5Commits(job.slfs, job.plan.planUUID, folder.bucket.bucketUUID, *job.decryptor, job.opDelegate));
  // Nothing is found on a disk that was pulled out, either. That must not count as a loss.
  const auto items =
      TRY(job.slfs.itemsByNameInDirectoryWithRelativePath(migration_.paths().directory(), job.opDelegate));
  if (!items.contains("buckets")) return fail(errorDomain, -1, "the backup set is out of reach");
  // Set only after the check above, because from now on a name that is missing from the map counts
  // as lost.
  folder.allCommits = std::move(commits);
  return {};
}

// Version 5 wrote commits anew when it thinned them out, so one commit of each date is enough.
Result<std::optional<BlobKey>> CommitMigrator::newestOtherCommit(Folder& folder) {
  // The map may still be empty here, when there was no head or the chain ran into a circle.
  if (!folder.allCommits) TRY(readAllCommits(folder));
  std::optional<BlobKey> newest;
  std::optional<Date> newestDate;
  for (const auto& [name, commit] : *folder.allCommits) {
    const Date date = creationDate(commit);
    // Of commits with equal dates the first by name wins, as the map is sorted and later ones need
    // a newer date. Once it has its record, its date is in folder.dates and the others of that
    // date are passed over.
    if (folder.seen.contains(name) || folder.dates.contains(date) || (newestDate && date <= *newestDate)) continue;
    BlobKey key{.sha1 = name};
    if (!folder.repo->treeBlobLoc(key)) continue;  // damage has changed the commit's name
    newest = std::move(key);
    newestDate = date;
  }
  return newest;
}

BackupRecord CommitMigrator::backupRecord(const Kiv5Commit& commit, const Kiv5Bucket& bucket) const {
  BackupRecord record{.isComplete = commit.isComplete,
                      .copiedFromCommit = true,
                      .version = commit.commitVersion,
                      .computerOSType = Node::kMacOS,
                      .kivVersion = commit.kivVersion,
                      .backupFolderUUID = bucket.bucketUUID,
                      .backupPlanUUID = migration_.job().plan.planUUID,
                      .creationDate = creationDate(commit),
                      .kiv5BucketXML = bucketXML(commit),
                      .localPath = pathOfLocation(commit.location.value_or("")),
                      .storageClass = storageClass(bucket),
                      .kiv5TreeBlobKey = commit.treeBlobKey.toJSON(),
                      .vaultName = bucket.vaultName};
  // Without failed files the record has an empty list rather than none.
  record.backupRecordErrors.emplace();
  constexpr int64_t kModerate = 3;
  for (const CommitFailedFile& file : commit.commitFailedFiles)
    record.backupRecordErrors->push_back(
        {.errorMessage = file.errorMessage, .localPath = file.path, .severity = kModerate});
  return record;
}

// The bucket's own archive type goes before the plan's setting, which decides only for the other
// buckets.
std::string CommitMigrator::storageClass(const Kiv5Bucket& bucket) const {
  if (bucket.storageType == BlobKey::kS3Glacier) return "GLACIER";
  if (bucket.storageType == BlobKey::kGlacier) return "GLACIER_VAULT";
  return migration_.job().plan.kiv5UseS3IA ? "STANDARD_IA" : "STANDARD";
}

}  // namespace kiv
