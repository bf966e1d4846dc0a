#include "backupset/write/BackupSetCleaner.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <unordered_set>

#include "backupset/index/ObjectLocks.h"
#include "backupset/index/Removal.h"
#include "backupset/index/Upkeep.h"
#include "backupset/read/BackupRecordReader.h"
#include "backupset/read/CachedFile.h"
#include "backupset/read/DamagedDirectory.h"
#include "backupset/write/BackupSetWriter.h"
#include "core/base/DateFormats.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

void BackupSetCleaner::removeCachedFile(const std::string& relativePath) const {
  CachedFile(slfs_, planUUID_, relativePath).removeCachedFile();
}

Result<std::optional<Error>> BackupSetCleaner::removeFile(std::string_view what, const std::string& relativePath,
                                                          const std::optional<std::string>& versionIds,
                                                          OpDelegate* opDelegate) const {
  const auto removed = slfs_.removeFileAtRelativePath(relativePath, versionIds, opDelegate);
  if (removed) return std::nullopt;
  const Error& error = removed.error();
  // A plan without locks may have files that were locked earlier. Records are not removed while they are locked, so a
  // refused record is a failure then.
  const auto status = error.integer("HTTPStatusCode");
  const bool isRecord = what == kBackupRecord;
  const bool isS3Refusal =
      error.isErrorWithDomain("S3ServiceErrorDomain", s3::kHTTPError) && (status == 403 || status == 400);
  if (isS3Refusal && (locksObjects_ || !isRecord)) {
    LOG_INFO("remove {} {}: access denied ({})", what, relativePath,
             isRecord ? "object lock enabled" : "possibly because it's locked");
    return error;
  }
  if (error.isErrorWithDomain("GoogleCloudStorageErrorDomain", code::kRefused) && locksObjects_) {
    LOG_INFO("remove {} {}: access denied (GCS retention policy enabled)", what, relativePath);
    return error;
  }
  // Where the disk is damaged, nothing can be removed. All else need not wait until it is mended.
  if (!isRecord && blameDirectory(stringByDeletingLastPathComponent(relativePath), error, slfs_, planUUID_, opDelegate))
    return error;
  return fail(error.errorWithModifiedDescription(
      fmt::format("Unable to remove {} {}: {}", what, relativePath, error.description())));
}

// Some providers have no empty directories, and answer that they are missing. Since the caller removes what is empty,
// such an answer is confirmed by a new listing.
Result<ItemsByName> BackupSetCleaner::itemsIn(const std::string& directory, OpDelegate* opDelegate) const {
  auto items = TRY(slfs_.itemsByNameIfPresent(directory, opDelegate));
  if (!items.empty()) return items;
  TRY(slfs_.forgetListingsAtRelativePath(directory));
  return slfs_.itemsByNameIfPresent(directory, opDelegate);
}

// Whoever can write into a set may have put the paths of another set's files into it.
Result<bool> BackupSetCleaner::isOfThisSet(const std::string& relativePath, OpDelegate* opDelegate) {
  if (ownDirectories_.empty()) {
    std::vector<std::string> directories{paths_.directory()};
    for (const std::string& directory : paths_.glacierDirectories()) {
      const std::string user = "/" + lastPathComponent(directory);
      const auto items = user == paths_.directory() ? ItemsByName() : TRY(itemsIn(user, opDelegate));
      if (items.empty()) directories.push_back(directory);
    }
    ownDirectories_ = std::move(directories);
  }
  return relativePath.starts_with("glacier:") ||  // an archive of a vault, where no set has a directory
         std::ranges::any_of(ownDirectories_,
                             [&](const auto& directory) { return relativePath.starts_with(directory + "/"); });
}

// --- Records ---

Result<bool> BackupSetCleaner::deleteBackupRecordWithRelativePath(const std::string& relativePath,
                                                                  OpDelegate* opDelegate) {
  LOG_DEBUG("deleting backup record: {}", relativePath);
  if (!TRY(isOfThisSet(relativePath, opDelegate))) {
    LOG_ERROR("the index of backup set {} names a record of another one: {}", planUUID_, relativePath);
    return false;
  }
  if (!TRY(index_.markBackupRecordForDeletion(relativePath))) return false;
  const auto refusal = TRY(removeFile(kBackupRecord, relativePath, {}, opDelegate));
  if (refusal) {  // the record is still listed, so its data must stay as well
    TRY(index_.backupRecordStays(relativePath));
    return false;
  }
  const auto deleted = index_.deleteBackupRecordWithRelativePath(relativePath);
  if (!deleted && !deleted.error().isNotFound()) return fail(deleted.error());
  removeCachedFile(relativePath);
  return true;
}

Result<bool> BackupSetCleaner::canRemoveData(const std::set<std::string>& recordsToDelete, OpDelegate* opDelegate) {
  const auto unknown = TRY(index_.relativePathsOfBackupRecordsWithUnknownNeeds());
  return std::ranges::includes(recordsToDelete, unknown) && TRY(enterMissingRecords(opDelegate));
}

// Enters records that the index lacks, as when it is a copy of an earlier day. Returns whether it has them all then.
Result<bool> BackupSetCleaner::enterMissingRecords(OpDelegate* opDelegate) {
  if (indexHasAllRecords_) return true;
  TRY(slfs_.forgetListingsAtRelativePath(paths_.backupFolders()));
  const BackupRecordReader reader(slfs_, planUUID_, decryptor_);
  const auto unfinished = reader.unfinishedFolderUUIDs(opDelegate);
  if (!unfinished && !unfinished.error().isNotFound()) return fail(unfinished.error());
  if (unfinished && !unfinished->empty()) return false;
  const auto folders = TRY(reader.backupFolderUUIDs(opDelegate));
  for (const auto& folder : folders) {
    const auto known = TRY(index_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, WhichRecords::all));
    const std::unordered_set<std::string> knownPaths(known.begin(), known.end());
    const auto stored = TRY(reader.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, opDelegate));
    for (const auto& relativePath : stored) {
      if (knownPaths.contains(relativePath)) continue;
      LOG_INFO("the index lacks backup record {}", relativePath);
      const BackupRecord record = TRY(reader.backupRecordWithRelativePath(relativePath, opDelegate));
      if (!record.node) return false;  // of an earlier format
      const auto inserted = index_.insertBackupRecord(record, {});
      if (!inserted && inserted.error().code() == code::kInternalError) return false;
      TRY(inserted);
    }
  }
  indexHasAllRecords_ = true;
  return true;
}

// --- Unreferenced data ---

// A damaged index may lack references, and objects that are needed would be removed. The check comes before the first
// row is deleted, since changes can hide the damage.
Result<> BackupSetCleaner::checkIndex(OpDelegate* opDelegate) {
  if (indexIsSound_) return {};
  const auto checked = checkIntegrity(index_, [&] { return !shouldContinue(opDelegate); });
  if (!checked) TRY(shouldContinue(opDelegate));
  TRY(checked);
  indexIsSound_ = true;
  return {};
}

Result<bool> BackupSetCleaner::deleteUnreferencedData(UnknownObjects unknownObjects, const WriteLine& writeLine,
                                                      OpDelegate* opDelegate, int64_t iterationsBetweenSleeps) {
  const WriteLine line = writeLine ? writeLine : [](const std::string&) {};
  // The records that explain unknown objects may still be on their way, as while a set is copied.
  if (unknownObjects == UnknownObjects::ofThisVersionGo &&
      TRY(index_.dateOfInitialization()) > now() - BackupSetDB::kLongestAbsence)
    unknownObjects = UnknownObjects::stay;
  if (!TRY(canRemoveData({}, opDelegate))) {
    const auto lost = TRY(index_.relativePathsOfLostFiles());
    line("Removing unreferenced data: skipped because nobody knows what some backup records need" +
         (lost.empty() ? "" : fmt::format("; {} is missing or damaged", lost.front())));
    return false;
  }
  if (unknownObjects == UnknownObjects::stay && TRY(index_.isAsAfterRemoval())) return true;
  TRY(index_.inTransaction(markExplainedPackFilesAsKnown));
  TRY(deleteUnreferencedTrees(line, opDelegate, iterationsBetweenSleeps));
  if (TRY(index_.containsUnreferencedPackedBlobs())) {
    TRY(checkIndex(opDelegate));
    TRY(index_.deleteUnreferencedPackedBlobs());
  }
  TRY(deleteUnreferencedPackFiles(unknownObjects, line, opDelegate));
  TRY(deleteUnreferencedUnpackedBlobs(unknownObjects, opDelegate));
  TRY(index_.unreferencedDataWasRemoved());
  return true;
}

Result<> BackupSetCleaner::deleteUnreferencedTrees(const WriteLine& writeLine, OpDelegate* opDelegate,
                                                   int64_t iterationsBetweenSleeps) {
  constexpr int kBatch = 10'000;
  constexpr auto kProgressInterval = std::chrono::minutes(5);
  size_t deletedTrees = 0;
  const auto deleteTrees = [&]() -> Result<> {
    size_t deletedInPass = 0;
    int64_t belowTreeDbId = INT64_MAX;
    auto lastProgress = std::chrono::steady_clock::now();
    for (int64_t iteration = 0;; ++iteration) {
      if (iterationsBetweenSleeps > 0 && iteration > 0 && iteration % iterationsBetweenSleeps == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
      TRY(shouldContinue(opDelegate));
      const auto trees = TRY(index_.unreferencedTreeBlobLocsBelowTreeDbId(belowTreeDbId, kBatch));
      if (trees.blobLocs.empty()) {
        if (deletedInPass == 0) return {};
        // Their children may be unreferenced now.
        LOG_INFO("unreferenced tree pass deleted {} tree(s); starting another pass", deletedInPass);
        deletedInPass = 0;
        belowTreeDbId = INT64_MAX;
        continue;
      }
      LOG_DEBUG("deleting {} unreferenced tree BlobLoc(s)", trees.blobLocs.size());
      TRY(checkIndex(opDelegate));
      TRY(index_.deleteTreesWithBlobLocs(trees.blobLocs));
      belowTreeDbId = trees.highestTreeDbId;
      deletedInPass += trees.blobLocs.size();
      deletedTrees += trees.blobLocs.size();
      if (std::chrono::steady_clock::now() - lastProgress > kProgressInterval) {
        writeLine(fmt::format("Removing unreferenced data: removed {} unreferenced folder listings so far",
                              localText(deletedTrees)));
        lastProgress = std::chrono::steady_clock::now();
      }
    }
  };
  auto result = deleteTrees();
  if (deletedTrees > 0)
    writeLine(
        fmt::format("Removing unreferenced data: removed {} unreferenced folder listings", localText(deletedTrees)));
  return result;
}

// Known files may go, as the index tells that nothing needs them. An unknown file may have been stored for a record
// that is not listed yet, as after a kill.
Result<bool> BackupSetCleaner::mustStay(const UnreferencedFile& file, UnknownObjects unknownObjects,
                                        OpDelegate* opDelegate) {
  if (!TRY(isOfThisSet(file.relativePath, opDelegate))) return true;
  if (!file.isUnknown) return false;
  if (unknownObjects != UnknownObjects::go && !paths_.isInObjectDirectory(file.relativePath)) return true;
  const auto item = slfs_.itemAtRelativePath(file.relativePath, opDelegate);
  if (!item && item.error().isNotFound()) return false;
  TRY(item);
  return mayBeUnlisted(item->fileLastModified.value_or(Date()));
}

Result<> BackupSetCleaner::deleteUnreferencedPackFiles(UnknownObjects unknownObjects, const WriteLine& writeLine,
                                                       OpDelegate* opDelegate) {
  const auto packFiles = TRY(index_.unreferencedPackFilesWithIncludeUnknown(unknownObjects != UnknownObjects::stay));
  LOG_DEBUG("deleting {} unreferenced pack file(s)", packFiles.size());
  if (packFiles.empty()) return {};
  TRY(checkIndex(opDelegate));
  writeLine(fmt::format("Removing unreferenced data: deleting {} unreferenced pack file(s)", packFiles.size()));
  for (const auto& file : packFiles) {
    const std::string& relativePath = file.relativePath;
    TRY(shouldContinue(opDelegate));
    if (TRY(mustStay(file, unknownObjects, opDelegate))) continue;
    if (const auto refusal = TRY(removeFile("unreferenced pack file", relativePath, file.versionIds, opDelegate))) {
      noteLock(relativePath, *refusal, updateLockedUntilForPackFileWithRelativePath);
      continue;
    }
    TRY(index_.deletePackFileWithRelativePath(relativePath));
    removeCachedFile(relativePath);

    // Earlier releases wrote an index beside each pack.
    constexpr std::string_view kExtension = ".pack";
    if (!relativePath.ends_with(kExtension)) continue;
    const std::string indexPath = relativePath.substr(0, relativePath.size() - kExtension.size()) + ".index";
    if (const auto removed = slfs_.removeFileAtRelativePath(indexPath, {}, opDelegate); !removed)
      LOG_INFO("failed to delete pack index {}: {}", indexPath, removed.error());
    removeCachedFile(indexPath);
  }
  return {};
}

// The end of a lock, from the text of a refusal: "... until 2024-05-06T07:08:09.123Z ..."
static std::optional<Date> retentionDate(const Error& refusal) {
  const std::string text = refusal.text("errorMessage").value_or(refusal.description());
  constexpr std::string_view kUntil = "until ";
  for (size_t at = text.find(kUntil); at != text.npos; at = text.find(kUntil, at)) {
    at += kUntil.size();
    std::string date = text.substr(at, text.find_first_not_of("0123456789-:.+TZ", at) - at);
    if (date.ends_with('.')) date.pop_back();  // the end of the sentence
    if (const auto parsed = RFC3339DateParser::parseDateString(date)) return parsed;
  }
  return {};
}

// Stores the end of the lock, so that nobody tries to remove the file earlier.
void BackupSetCleaner::noteLock(const std::string& relativePath, const Error& refusal, UpdateLockedUntil update) {
  const auto date = retentionDate(refusal);
  if (!date) return;
  const auto updated = index_.inTransaction([&](Connection& db) { return update(db, relativePath, *date); });
  if (!updated) LOG_INFO("failed to update locked_until for {}: {}", relativePath, updated.error());
}

Result<> BackupSetCleaner::deleteUnreferencedUnpackedBlobs(UnknownObjects unknownObjects, OpDelegate* opDelegate) {
  const auto blobs = TRY(index_.unreferencedUnpackedBlobsWithIncludeUnknown(unknownObjects != UnknownObjects::stay));
  LOG_DEBUG("deleting {} unreferenced unpacked blob(s)", blobs.size());
  if (!blobs.empty()) TRY(checkIndex(opDelegate));
  for (const auto& file : blobs) {
    const std::string& relativePath = file.relativePath;
    TRY(shouldContinue(opDelegate));
    if (TRY(mustStay(file, unknownObjects, opDelegate))) continue;
    // From here on no backup may reuse the blob, whatever interrupts its removal.
    TRY(index_.setValidForUnpackedBlobWithRelativePath(false, relativePath));
    const auto refusal = TRY(removeFile("unreferenced unpacked blob", relativePath, file.versionIds, opDelegate));
    if (!refusal) {
      TRY(index_.deleteUnpackedBlobWithRelativePath(relativePath));
      continue;
    }
    TRY(index_.setValidForUnpackedBlobWithRelativePath(true, relativePath));
    noteLock(relativePath, *refusal, updateLockedUntilForUnpackedBlobWithRelativePath);
  }
  return {};
}

// --- Folders ---

Result<bool> BackupSetCleaner::deleteBackupFolderIfEmpty(const std::string& backupFolderUUID, OpDelegate* opDelegate) {
  if (!TRY(index_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(backupFolderUUID, WhichRecords::all))
           .empty()) {
    LOG_INFO("found backup records for {} in the database; not attempting to delete the folder", backupFolderUUID);
    return false;
  }

  const std::string recordsDirectory = paths_.backupRecords(backupFolderUUID);
  const auto items = TRY(itemsIn(recordsDirectory, opDelegate));
  size_t left = 0;
  for (const auto& [name, item] : items) {
    const std::string path = stringByAppendingPathComponent(recordsDirectory, name);
    if (item.isDirectory) {
      if (TRY(itemsIn(path, opDelegate)).empty()) {
        LOG_DEBUG("deleting empty backup record dir {}", path);
        TRY(slfs_.removeDirectoryAtRelativePath(path, opDelegate));
      } else {
        ++left;
      }
    } else {
      ++left;  // other programs leave files of their own there
      if (name != ".DS_Store") continue;
      if (const auto removed = slfs_.removeFileAtRelativePath(path, {}, opDelegate); !removed)
        LOG_INFO("failed to delete .DS_Store file {}: {}", path, removed.error());
    }
  }
  if (left > 0) {
    LOG_DEBUG("not deleting non-empty backup folder {} -- contains {} backuprecords directories", backupFolderUUID,
              left);
    return false;
  }

  LOG_DEBUG("backup records folder {} is empty; deleting", recordsDirectory);
  TRY(slfs_.removeDirectoryAtRelativePath(recordsDirectory, opDelegate));
  const std::string infoPath = paths_.backupFolderInfo(backupFolderUUID);
  if (const auto removed = slfs_.removeFileAtRelativePath(infoPath, {}, opDelegate); !removed)
    LOG_INFO("failed to delete unused backupfolder.json file {}: {}", infoPath, removed.error());
  // Earlier releases kept packs here, and some providers remove a directory with all that is in it.
  const std::string folder = paths_.backupFolder(backupFolderUUID);
  if (!TRY(itemsIn(folder, opDelegate)).empty()) return true;
  LOG_INFO("deleting empty backup folder {}", backupFolderUUID);
  if (const auto removed = slfs_.removeDirectoryAtRelativePath(folder, opDelegate); !removed)
    LOG_INFO("failed to delete unused backup folder dir {}: {}", backupFolderUUID, removed.error());
  return true;
}

}  // namespace kiv
