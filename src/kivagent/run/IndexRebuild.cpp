#include "kivagent/run/IndexRebuild.h"

#include <fmt/format.h>

#include <cstdlib>

#include "backupset/loader/BackupSetDBLoader.h"
#include "backupset/loader/Kiv5TreeSource.h"
#include "backupset/read/CachedFile.h"
#include "core/base/DateFormats.h"
#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

std::string_view descriptionOfDBRebuildReason(std::string_view reason) {
  if (reason == "clearCache") return "the cache was cleared";
  if (reason == "backUpAndValidate") return "back up and validate";
  if (reason == "corruptDB") return "the previous database was damaged";
  if (reason == "openFailed") return "the previous database couldn't be opened";
  if (reason == "firstBackupOfPlan") return "first backup of this backup plan on this computer";
  return "no usable database found";
}

std::string cacheDir(const Run& run) {
  return CachedFile::cacheDirForStorageLocationDbId(run.storageLocationDbId(), run.request.plan.planUUID);
}

std::string dbRebuildReason(const Run& run, const PreparedRun& prepared) {
  if (prepared.index->recreatedAfterOpenError() || BackupSetDB::recreatedAfterOpenErrorMarkerExists(cacheDir(run)))
    return "openFailed";
  const auto lasts = run.environment.lasts.load(run.planDbId());
  if (!lasts)
    LOG_ERROR("failed to load lasts: {}", lasts.error());
  else if (lasts->pendingDBRebuildReason && !lasts->pendingDBRebuildReason->empty())
    return *lasts->pendingDBRebuildReason;
  return run.isFirstSessionOfPlan ? "firstBackupOfPlan" : "notLoaded";
}

class LoaderDelegate final : public BackupSetDBLoaderDelegate {
 public:
  LoaderDelegate(Run& run, const PreparedRun& prepared) : run_(run), location_(prepared.slfs->pathPrefix()) {}

  void backupSetDBLoaderDidProcessItems(uint64_t items, uint64_t loaded, uint64_t all) override {
    run_.progress.itemsLoaded = items;
    run_.progress.recordsLoaded = loaded;
    run_.progress.recordsToLoad = all;
  }
  void backupRecordDidEncounterError(const BackupRecord& record, const Error& error) override {
    const std::string text =
        fmt::format("Backup record {} of {} ({}): {}",
                    textFromDate(record.creationDate.value_or(Date()), "yyyy-MM-dd HH:mm:ss +0000"),
                    record.localPath.value_or(""), record.backupFolderUUID, error.description());
    if (run_.validates() && error.code() != code::kNotFound)
      run_.errors.errorOccurred(error.errorWithModifiedDescription(text));
    else if (StorageLocationFS::couldNotRead(error))
      run_.errors.errorOccurred(Error(RunControl::errorDomain, -1, text + "; the next run tries again"));
    else
      run_.log.writeLine(text);
  }
  void directoryIsDamaged(const std::string& relativePath) override {
    run_.errors.errorOccurred(
        Error(RunControl::errorDomain, -1,
              fmt::format("The disk of the storage location is damaged at {}. What can't be read there is stored again "
                          "if it is still on this computer, but older backups may lack files.",
                          stringByAppendingPathComponent(location_, relativePath))));
  }

 private:
  Run& run_;
  const std::string location_;
};

BackupSetDBLoader loaderFor(const Run& run, PreparedRun& prepared) {
  // Sets of version 5 are always encrypted.
  auto legacy = std::make_unique<LegacyTreeSource>();
  if (prepared.decryptor)
    legacy = std::make_unique<Kiv5TreeSource>(*prepared.slfs, run.request.storageLocation, prepared.decryptor->keySet(),
                                              run.environment.kiv5Indexes);
  return {*prepared.slfs,          prepared.plan.planUUID, *prepared.index, *prepared.backupRecordReader,
          *prepared.blobLocReader, std::move(legacy)};
}

void writeOutcome(Run& run, const BackupSetDBLoader& loader) {
  const uint64_t loaded = loader.countOfLoadedBackupRecords(), unreadable = loader.countOfUnreadableBackupRecords();
  const uint64_t all = loaded + unreadable;
  run.log.writeLine(fmt::format("Initialized backup set database. {} backup record{} loaded.",
                                unreadable ? fmt::format("{} of {}", loaded, all) : fmt::format("{}", loaded),
                                plural(all)));
  const auto& [count, size] = loader.unknownUnpackedBlobs();
  if (count)
    run.log.writeLine(fmt::format("Unrecognized backup data objects: {} ({} bytes)",
                                  localText(static_cast<double>(count)), localText(static_cast<double>(size))));
}

Result<> writeMissingRecords(Run& run, BackupSetDB& index) {
  const auto missing = TRY(index.relativePathsOfMissingBackupRecords());
  if (missing.empty()) return {};
  run.log.writeLine(fmt::format("Backup records missing at the storage location: {}, the newest of {}. Their data stay "
                                "for {} days, in case that they come back.",
                                missing.size(),
                                localText(BackupRecordReader::creationDate(missing.back()).value_or(Date())),
                                BackupSetDB::kLongestAbsence.count()));
  return {};
}

}  // namespace

Result<> loadIndex(Run& run, PreparedRun& prepared, bool fileExisted) {
  LoaderDelegate delegate(run, prepared);
  BackupSetDBLoader loader = loaderFor(run, prepared);
  if (TRY(prepared.index->isInitialized())) {
    TRY(loader.loadMissingBackupRecordsWithDelegate(&delegate, &run.control));
    return writeMissingRecords(run, *prepared.index);
  }

  const std::string reason = dbRebuildReason(run, prepared);
  run.log.writeLine(
      fmt::format("Initializing backup set database (reason: {}).", descriptionOfDBRebuildReason(reason)));
  const RunPhase phase = run.progress.phase.exchange(RunPhase::rebuildingIndex);
  const Date start = now();
  const auto loaded = loader.loadWithDelegate(&delegate, &run.control);
  run.progress.phase = phase;

  const double seconds = std::chrono::duration<double>(now() - start).count();
  LOG_INFO("backup set DB rebuild for plan {} {} after {:.0f} s: reason={}, {} bytes of packs downloaded",
           prepared.plan.planUUID, loaded ? "succeeded" : "failed", seconds, reason, loader.packDownloadBytes());
  const auto saved = run.environment.lasts.change(run.planDbId(), [&](PlanLasts& lasts) {
    lasts.lastDBRebuildDate = start;
    lasts.lastDBRebuildReason = reason;
    lasts.lastDBRebuildSucceeded = loaded.has_value();
    lasts.lastDBRebuildDBFileExisted = fileExisted;
    lasts.lastDBRebuildSeconds = seconds;
    lasts.lastDBRebuildPackDownloadBytes = loader.packDownloadBytes();
    if (!loaded) return;  // the next run tries again, for the same reason
    ++lasts.dbRebuildCount;
    lasts.pendingDBRebuildReason.reset();
  });
  if (!saved) LOG_ERROR("failed to save lasts: {}", saved.error());
  TRY(loaded);
  BackupSetDB::removeRecreatedAfterOpenErrorMarker(cacheDir(run));
  writeOutcome(run, loader);
  const auto lost = TRY(prepared.index->relativePathsOfBlobPacks(BlobPacks::lost));
  if (!lost.empty())
    run.log.writeLine(fmt::format("File data missing at the storage location: {}, with {} other file{}. Older backups "
                                  "may lack files.",
                                  lost.front(), lost.size() - 1, plural(lost.size() - 1)));
  // Everything is read again, because a directory that is taken over unchanged would still lack what is absent.
  if (!lost.empty() || !TRY(prepared.index->directoriesOfAbsentTrees()).empty()) run.changes.addSubtreeRealPath("/");
  return writeMissingRecords(run, *prepared.index);
}

Result<> clearSetCache(Run& run) {
  TRY(BackupSetDB::clearCache(cacheDir(run), run.request.storageLocation.providerType));
  run.environment.lasts.setPendingDBRebuildReason("backUpAndValidate", run.planDbId());
  return {};
}

Result<> reloadIndexForCheck(Run& run, PreparedRun& prepared) {
  if (!std::getenv("CHECK_BACKUP_SET_DB") || run.errors.count() > 0 || run.control.stopRequested()) return {};
  prepared.writer.reset();  // the writer uses the index
  prepared.index.reset();
  TRY(BackupSetDB::deleteFiles(cacheDir(run)));
  run.log.writeLine("CHECK_BACKUP_SET_DB: Reloading backup set DB");
  prepared.index = TRY(BackupSetDB::open(cacheDir(run), run.request.storageLocation.providerType));
  LoaderDelegate delegate(run, prepared);
  BackupSetDBLoader loader = loaderFor(run, prepared);
  TRY(loader.loadWithDelegate(&delegate, &run.control));
  run.log.writeLine("CHECK_BACKUP_SET_DB: Reloaded backup set DB");
  return {};
}

}  // namespace kiv
