#include "backupset/loader/BackupSetDBLoader.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <set>
#include <unordered_set>

#include "backupset/index/BlobIndex.h"
#include "backupset/index/Schema.h"
#include "backupset/index/Upkeep.h"
#include "backupset/loader/NodeLoader.h"
#include "backupset/read/DamagedDirectory.h"
#include "backupset/read/Kiv5PackRecord.h"
#include "core/base/DateFormats.h"
#include "core/base/InParallel.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"
#include "storage/PassingTrouble.h"

namespace kiv {

namespace {

std::string creationDate(const BackupRecord& record) {
  return textFromDate(record.creationDate.value_or(Date()), "yyyy-MM-dd HH:mm:ss +0000");
}

}  // namespace

BackupSetDBLoader::BackupSetDBLoader(const StorageLocationFS& slfs, const std::string& backupPlanUUID,
                                     BackupSetDB& backupSetDB, const BackupRecordReader& backupRecordReader,
                                     BlobLocReader& blobLocReader, std::unique_ptr<LegacyTreeSource> legacyTreeSource)
    : slfs_(slfs),
      backupPlanUUID_(backupPlanUUID),
      paths_(backupPlanUUID),
      backupSetDB_(backupSetDB),
      backupRecordReader_(backupRecordReader),
      blobLocReader_(blobLocReader),
      legacyTreeSource_(std::move(legacyTreeSource)) {}

Result<> BackupSetDBLoader::loadWithDelegate(BackupSetDBLoaderDelegate* delegate, OpDelegate* opDelegate) {
  return run(delegate, opDelegate, [&] { return load(); });
}

Result<> BackupSetDBLoader::loadMissingBackupRecordsWithDelegate(BackupSetDBLoaderDelegate* delegate,
                                                                 OpDelegate* opDelegate) {
  TRY(backupSetDB_.inDatabase([](Connection& db) {  // of the last load
    return db.execute("DELETE FROM absent_trees WHERE tree_id IS NULL AND backup_record_id IS NULL");
  }));
  bool indexLacksSome = TRY(setMissingBackupRecords(opDelegate));
  if (TRY(forgetMendedBackupRecords(opDelegate))) indexLacksSome = true;
  if (TRY(absentObjectsMayBeBack(opDelegate))) return loadWithDelegate(delegate, opDelegate);
  if (!indexLacksSome) return {};
  return run(delegate, opDelegate, [&]() -> Result<> {
    auto loaded = loadBackupRecords(Objects::areThoseOfTheIndex);
    if (loaded || !loaded.error().isNotFound()) return loaded;
    LOG_WARN("the backup set is newer than its index, and is listed now: {}", loaded.error());
    // The index keeps what it knows. Two disks may take turns, and a new index wouldn't know what the records on the
    // other disk need.
    TRY(backupSetDB_.inTransaction([](Connection& db) -> Result<> {
      TRY(db.execute("DELETE FROM initialized"));
      return setInvalidWhatNoStoredRecordNeeds(db);
    }));
    return load();
  });
}

Result<> BackupSetDBLoader::load() {
  // A complete index may have objects that are gone, or that a crash kept from being stored.
  if (TRY(backupSetDB_.isInitialized())) TRY(backupSetDB_.inTransaction(forgetObjects));
  beginStage("unpacked blobs");
  TRY(enterUnpackedBlobs());
  beginStage("pack files");
  TRY(enterPackFiles());
  beginStage("backup records");
  TRY(loadBackupRecords(Objects::areListed));
  // Records that an interrupted load has entered may be gone since, as when another disk has taken the place.
  TRY(setMissingBackupRecords(opDelegate_));
  beginStage("finalize");
  TRY(shouldContinue(opDelegate_));
  return finish();
}

// --- Around a load ---

Result<> BackupSetDBLoader::run(BackupSetDBLoaderDelegate* delegate, OpDelegate* opDelegate, const Load& load) {
  delegate_ = delegate;
  opDelegate_ = opDelegate;
  TRY(backupSetDB_.setUncommittedInvalid());
  const auto givenUp = TRY(backupSetDB_.inDatabase([](Connection& db) {
    return allRows(db.query("SELECT path FROM given_up"), [](const Statement& row) { return row.text(0); });
  }));
  damagedFiles_ = {givenUp.begin(), givenUp.end()};
  blobLocReader_.setLoaderStats(&stats_);
  auto result = withLargePageCache(load);
  blobLocReader_.setLoaderStats(nullptr);
  stats_.endStageWithItemsProcessed(itemsProcessed_);
  LOG_INFO("{}  outcome: {}; {} backup records, {} loaded, {} unreadable, {} items processed", stats_.summary(),
           result ? "succeeded" : "failed", countOfBackupRecords_, countOfLoadedBackupRecords_,
           countOfUnreadableBackupRecords_, itemsProcessed_);
  return result;
}

int64_t BackupSetDBLoader::pageCacheSizeForMemory(uint64_t memory) {
  constexpr uint64_t kGiB = 1 << 30;
  const uint64_t size = std::min(std::max(memory, 4 * kGiB) / 16, kGiB / 2);
  return static_cast<int64_t>(std::min(size, memory / 4) / 1024);  // a small container would end the program otherwise
}

Result<> BackupSetDBLoader::withLargePageCache(const Load& load) {
  const auto setSize = [&](int64_t size) {
    return backupSetDB_.inDatabase([&](Connection& db) { return setCacheSize(db, size); });
  };
  const auto before = backupSetDB_.inDatabase(cacheSize);
  if (!before) {
    LOG_ERROR("failed to read backup set DB cache_size: {}", before.error());
    return load();
  }
  const int64_t size = pageCacheSizeForMemory(physicalMemory());
  if (const auto raised = setSize(-size); !raised) {
    LOG_ERROR("failed to set backup set DB cache_size: {}", raised.error());
    return load();
  }
  LOG_INFO("backup set DB page cache set to {} MB for the build (was {})", size / 1024, *before);
  auto result = load();
  if (const auto restored = setSize(*before); !restored)
    LOG_ERROR("failed to restore backup set DB cache_size to {}: {}", *before, restored.error());
  return result;
}

Result<> BackupSetDBLoader::inTransaction(const std::function<Result<>(Connection&)>& block) {
  const auto start = DBLStats::start();
  auto result = backupSetDB_.inTransaction([&](Connection& db) {
    rowIds_.beginTransaction(db);
    return block(db);
  });
  stats_.recordBucket(DBLStats::kTransaction, start);
  if (!result) rowIds_.forget();
  return result;
}

void BackupSetDBLoader::beginStage(std::string name) {
  stats_.endStageWithItemsProcessed(itemsProcessed_);
  stats_.beginStage(std::move(name), itemsProcessed_);
}

void BackupSetDBLoader::didProcessItem() {
  if (++itemsProcessed_ % 10 == 0) reportProgress();
}

void BackupSetDBLoader::reportProgress() {
  if (delegate_)
    delegate_->backupSetDBLoaderDidProcessItems(itemsProcessed_, countOfLoadedBackupRecords_, countOfBackupRecords_);
}

// --- Objects ---

Result<std::optional<ItemsByName>> BackupSetDBLoader::itemsIn(const std::string& directory, OpDelegate* opDelegate) {
  const auto start = DBLStats::start();
  auto items = slfs_.itemsByNameIfPresent(directory, opDelegate);
  stats_.recordBucket(DBLStats::kDirectoryListing, start);
  if (items) return *std::move(items);
  TRY(blameDirectory(directory, items.error(), slfs_, backupPlanUUID_, opDelegate));
  return std::nullopt;
}

// Each listing takes a round trip, so many directories are listed at a time. Each directory is one transaction.
Result<> BackupSetDBLoader::enterFilesBelow(const std::string& top, const EnterFile& enterFile) {
  constexpr size_t kListedAtOnce = 64;
  std::vector<std::string> waiting{top};
  while (!waiting.empty()) {
    const auto begin = waiting.end() - std::min(waiting.size(), kListedAtOnce);
    const std::vector<std::string> directories(begin, waiting.end());
    waiting.erase(begin, waiting.end());
    auto listings =
        TRY(inParallel(directories, [&](const std::string& directory) { return itemsIn(directory, opDelegate_); }));
    for (size_t i = 0; i < directories.size(); ++i) {
      if (!listings[i]) {
        rowIds_.addDamagedDirectory(directories[i]);
        if (delegate_) delegate_->directoryIsDamaged(directories[i]);
        continue;
      }
      ItemsByName& items = *listings[i];
      for (const auto& [name, item] : items)
        if (item.isDirectory) waiting.push_back(directories[i] + "/" + name);
      std::erase_if(items, [](const auto& entry) { return entry.second.isDirectory; });
      if (items.empty()) continue;
      TRY(inTransaction([&](Connection& db) -> Result<> {
        for (const auto& [name, item] : items) {
          TRY(shouldContinue(opDelegate_));
          TRY(enterFile(db, directories[i] + "/" + name, item));
          didProcessItem();
        }
        return {};
      }));
    }
  }
  return {};
}

Result<> BackupSetDBLoader::enterUnpackedBlobs() {
  const Bytes contents = TRY(slfs_.contentsOfFileAtRelativePath(paths_.backupFoldersJSON(), nullptr, opDelegate_));
  const Json backupFolders = json::parse(contents).value_or(Json());
  if (!backupFolders.is_object()) return fail(errorDomain, -1, paths_.backupFoldersJSON() + " is damaged");
  for (const auto& [storageClass, name, key] : BackupSetPaths::kObjectDirectories) {
    std::set<std::string> directories;
    if (const Json* const listed = json::array(backupFolders, key)) {
      for (const Json& directory : *listed)
        if (const auto* path = directory.get_ptr<const std::string*>()) directories.insert(*path);
    } else {
      directories.insert(fmt::format("{}/{}", paths_.directory(), name));  // earlier releases left keys out
    }
    if (storageClass == "GLACIER")
      for (const auto& directory : paths_.glacierDirectories()) directories.insert(directory + "/objects");

    for (const auto& directory : directories)
      TRY(enterFilesBelow(directory,
                          [&](Connection& db, const std::string& relativePath, const Item& item) -> Result<> {
                            // "/.../standardobjects/ab/cdef" holds the blob abcdef.
                            std::string identifier = relativePath.substr(directory.size());
                            std::erase(identifier, '/');
                            TRY(insertValidUnpackedBlobWithBlobIdentifier(
                                db, identifier, relativePath, std::string(storageClass), item.fileSize, item.checksum));
                            return {};
                          }));
  }
  return {};
}

Result<> BackupSetDBLoader::enterPackFiles() {
  // Earlier formats have packs in more places.
  std::vector<std::string> directories = {paths_.directory() + "/packsets", paths_.blobPacks(), paths_.treePacks()};
  for (const auto& directory : paths_.glacierDirectories()) directories.push_back(directory + "/packsets");
  std::vector<std::string> largeDirectories = {paths_.largeBlobPacks()};
  const auto folders = TRY(backupRecordReader_.backupFolderUUIDs(opDelegate_));
  for (const auto& folder : folders) {
    directories.push_back(paths_.backupFolder(folder) + "/blobpacks");
    directories.push_back(paths_.backupFolder(folder) + "/treepacks");
    largeDirectories.push_back(paths_.backupFolder(folder) + "/largeblobpacks");
  }

  const auto enter = [&](const std::vector<std::string>& packDirectories, bool isLargePack) -> Result<> {
    for (const auto& directory : packDirectories)
      TRY(enterFilesBelow(
          directory, [&](Connection& db, const std::string& relativePath, const Item& item) -> Result<> {
            if (!relativePath.ends_with(".pack")) return {};
            const bool hasStorageClass = item.storageClass && !item.storageClass->empty();
            TRY(insertCommittedPackFileWithRelativePath(db, relativePath, isLargePack,
                                                        hasStorageClass ? *item.storageClass : "STANDARD",
                                                        item.fileSize, item.checksum, {}, item.versionIds));
            return {};
          }));
    return {};
  };
  TRY(enter(directories, false));
  return enter(largeDirectories, true);
}

// Version 5 doesn't tell in which pack a tree was, so any file that is new in its directory counts. So does a file
// whose length has changed: it was still being copied when the index was built.
Result<bool> BackupSetDBLoader::absentObjectsMayBeBack(OpDelegate* opDelegate) {
  const auto directories = TRY(backupSetDB_.directoriesOfAbsentTrees());
  for (const std::string& directory : directories) {
    const auto items = TRY(itemsIn(directory, opDelegate));
    if (!items) continue;
    const auto known = TRY(backupSetDB_.inDatabase([&](Connection& db) { return lengthsOfFiles(db, directory); }));
    for (const auto& [name, item] : *items) {
      const std::string relativePath = directory + "/" + name;
      if (item.isDirectory || !name.ends_with(".pack")) continue;  // other systems leave files of their own
      if (const auto file = known.find(name); file != known.end() && file->second == item.fileSize) continue;
      LOG_WARN("{} may be what was absent; building the index anew", relativePath);
      return true;
    }
  }
  return false;
}

// All in one transaction: after an interruption, a later load may still find out what these objects are.
Result<> BackupSetDBLoader::finish() {
  return backupSetDB_.inTransaction(
      [&](Connection& db) -> Result<> {
        unknownUnpackedBlobs_ = TRY(countOfUnpackedBlobsWithNullColumnsWithTotalSize(db));
        TRY(markUnreferencedUnpackedBlobsAsUnknown(db));
        TRY(markUnreferencedPackFilesAsUnknown(db));
        // A pack that was given up, and came back, is waited for if it gets lost again.
        TRY(db.execute("DELETE FROM given_up WHERE path NOT LIKE '%.backuprecord' "
                       "AND path NOT IN (SELECT path FROM absent_trees)"));
        return setInitialized(db);
      },
      Durability::full);
}

// --- Records ---

// Returns whether the index lacks records that are stored.
Result<bool> BackupSetDBLoader::setMissingBackupRecords(OpDelegate* opDelegate) {
  const auto beingStored = TRY(backupSetDB_.relativePathsOfBackupRecordsBeingStored());
  auto difference = TRY(compareListedBackupRecords(opDelegate));
  for (const auto& relativePath : beingStored) {
    if (!difference.missing.contains(relativePath))
      TRY(backupSetDB_.backupRecordIsStored(relativePath, {}));
    else if (mayBeUnlisted(BackupRecordReader::creationDate(relativePath).value_or(Date())))
      difference.missing.erase(relativePath);
    else
      TRY(backupSetDB_.markBackupRecordForDeletion(relativePath));  // its file was never stored
  }
  const bool anyIsBack = TRY(backupSetDB_.setMissingBackupRecords(difference.missing));
  return difference.indexLacksSome || anyIsBack;
}

// A record that was damaged may only have been on its way, as while a set is copied. Returns whether any can be loaded
// now.
Result<bool> BackupSetDBLoader::forgetMendedBackupRecords(OpDelegate* opDelegate) {
  const auto damaged = TRY(backupSetDB_.inDatabase([](Connection& db) {
    return allRows(db.query("SELECT relative_path FROM backup_records WHERE unreadable = 1 AND missing_since IS NULL "
                            "AND NOT EXISTS (SELECT 1 FROM absent_trees WHERE backup_record_id = backup_records.id)"),
                   [](const Statement& row) { return row.text(0); });
  }));
  bool anyIsMended = false;
  for (const std::string& path : damaged) {
    const auto record = backupRecordReader_.backupRecordWithRelativePath(path, opDelegate);
    if (!record || !record->node) continue;  // records of version 5 lack other files
    TRY(backupSetDB_.inTransaction([&](Connection& db) { return deleteBackupRecord(db, path); }));
    anyIsMended = true;
  }
  return anyIsMended;
}

Result<BackupSetDBLoader::Difference> BackupSetDBLoader::compareListedBackupRecords(OpDelegate* opDelegate) {
  const auto known = TRY(backupSetDB_.relativePathsOfBackupRecords());
  Difference difference{.missing = {known.begin(), known.end()}};
  const auto folders = TRY(backupRecordReader_.backupFolderUUIDs(opDelegate));
  for (const auto& folder : folders) {
    const auto stored =
        TRY(backupRecordReader_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folder, opDelegate));
    for (const auto& relativePath : stored) {
      if (difference.missing.erase(relativePath)) continue;
      LOG_INFO("the index lacks backup record {}", relativePath);
      difference.indexLacksSome = true;
    }
  }
  // A client may have deleted records since the index was asked.
  const auto left = TRY(backupSetDB_.relativePathsOfBackupRecords());
  const std::unordered_set<std::string> stillKnown(left.begin(), left.end());
  std::erase_if(difference.missing, [&](const auto& path) { return !stillKnown.contains(path); });
  return difference;
}

Result<> BackupSetDBLoader::loadBackupRecords(Objects objects) {
  struct Folder {
    std::string uuid;
    std::vector<std::string> reverseChronoPaths;
  };
  std::vector<Folder> folders;
  countOfBackupRecords_ = countOfLoadedBackupRecords_ = countOfUnreadableBackupRecords_ = 0;
  const auto uuids = TRY(backupRecordReader_.backupFolderUUIDs(opDelegate_));
  for (const auto& uuid : uuids) {
    const auto start = DBLStats::start();
    auto paths = TRY(backupRecordReader_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(uuid, opDelegate_));
    stats_.recordBucket(DBLStats::kBackupRecordRead, start);
    countOfBackupRecords_ += paths.size();
    folders.push_back({uuid, std::move(paths)});
  }
  LOG_INFO("total backup records: {}", countOfBackupRecords_);
  reportProgress();

  for (const auto& [uuid, paths] : folders) {
    // When all objects have just been listed, a record that could not be loaded before gets another chance.
    const auto knownPaths = TRY(backupSetDB_.reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
        uuid, objects == Objects::areThoseOfTheIndex ? WhichRecords::all : WhichRecords::readable));
    const std::unordered_set<std::string> known(knownPaths.begin(), knownPaths.end());
    for (const auto& path : paths | std::views::reverse) {
      if (known.contains(path))
        LOG_WARN("BackupSetDBLoader: backup record already inserted: {}", path);
      else if (!TRY(loadBackupRecord(path, uuid, objects)))
        continue;
      ++countOfLoadedBackupRecords_;
      reportProgress();
    }
  }
  return {};
}

// Returns whether the record could be loaded. If not, the index has it as unreadable, unless the record is gone, or may
// be read later.
Result<bool> BackupSetDBLoader::loadBackupRecord(const std::string& relativePath, const std::string& backupFolderUUID,
                                                 Objects objects) {
  const auto start = DBLStats::start();
  auto record = backupRecordReader_.backupRecordWithRelativePath(relativePath, opDelegate_);
  stats_.recordBucket(DBLStats::kBackupRecordRead, start);
  if (!record && record.error().isNotFound()) return false;  // a client has deleted it since it was listed
  if (!record && record.error().code() == code::kWrongPassword) return fail(record.error());  // no record can be read

  auto inserted = record ? insertBackupRecord(*record, backupFolderUUID, objects) : Result<>(fail(record.error()));
  if (record && !inserted && (inserted.error().isNotFound() || inserted.error().code() == kNoPackRecord) &&
      legacyTreeSource_->canLookAgain(*record))
    inserted = insertBackupRecord(*record, backupFolderUUID, objects);
  // A damaged tree costs only what lies below it.
  while (!inserted && inserted.error().text(kBadObject) && !inserted.error().isNotFound() &&
         !StorageLocationFS::couldNotRead(inserted.error()) &&
         damagedFiles_.insert(*inserted.error().text(kBadObject)).second) {
    TRY(blameObject(inserted.error(), slfs_, backupPlanUUID_, opDelegate_));
    if (delegate_) delegate_->backupRecordDidEncounterError(*record, inserted.error());
    inserted = insertBackupRecord(*record, backupFolderUUID, objects);
  }
  if (inserted) return true;
  // Nobody knows whether a damaged record was complete. It counts as complete, because incomplete ones are removed
  // without being asked.
  if (!record)
    record = BackupRecord{.isComplete = true,
                          .backupFolderUUID = backupFolderUUID,
                          .creationDate = BackupRecordReader::creationDate(relativePath)};
  const Error& error = inserted.error();
  if (objects == Objects::areThoseOfTheIndex && error.isNotFound()) return fail(error);
  // A location that can't be read ends the load. Otherwise one record after the other would be marked as unreadable,
  // and the set could no longer be cleaned up.
  TRY(blameObject(error, slfs_, backupPlanUUID_, opDelegate_));
  LOG_ERROR("backup record {} ({}): {}", creationDate(*record), relativePath, error);
  ++countOfUnreadableBackupRecords_;
  const bool isGivenUp = damagedFiles_.contains(relativePath);
  if (delegate_ && !isGivenUp) delegate_->backupRecordDidEncounterError(*record, error);
  if (isGivenUp || !StorageLocationFS::couldNotRead(error)) {
    TRY(insertUnreadableBackupRecord(*record, relativePath, backupFolderUUID, error.text(kBadObject)));
    return false;
  }
  // A record that could not be read just now gets no row: the next run tries it again, and clean-up waits. Only the
  // file that is in the way is noted.
  TRY(backupSetDB_.inDatabase([&](Connection& db) {
    return db.execute("INSERT INTO absent_trees (path) VALUES (?)", error.text(kBadObject).value_or(relativePath));
  }));
  return false;
}

// Enters the record with all that it refers to, in one transaction.
Result<> BackupSetDBLoader::insertBackupRecord(const BackupRecord& record, const std::string& backupFolderUUID,
                                               Objects objects) {
  LOG_DEBUG("inserting backup record {}", creationDate(record));
  const auto start = std::chrono::steady_clock::now();
  const uint64_t itemsBefore = itemsProcessed_;
  if (record.backupFolderUUID != backupFolderUUID)
    return fail(errorDomain, -1, "backup folder UUID doesn't match backup record: " + creationDate(record));

  std::vector<std::unique_ptr<DBLWorkItem>> workItems;
  if (record.node) {
    workItems.push_back(std::make_unique<NodeLoader>(std::make_shared<const Tree::Child>(".", record.node)));
  } else if (!record.kiv5TreeBlobKey.is_null()) {
    const auto waitingSince = DBLStats::start();
    const std::function<void(uint64_t)> didProcess = [&](uint64_t count) {
      itemsProcessed_ = itemsBefore + count;
      reportProgress();
    };
    auto root = TRY(legacyTreeSource_->rootWorkItem(record, didProcess, opDelegate_));
    workItems.push_back(std::move(root));
    stats_.recordBucket(DBLStats::kKiv5CacheWait, waitingSince);
  } else {
    return fail(errorDomain, -1, "backup record does not contain node or kiv5TreeBlobKey: " + creationDate(record));
  }

  TRY(inTransaction([&](Connection& db) -> Result<> {
    BackupRecordSaver saver(record);
    DBLWorkItem::Context context{db,
                                 saver,
                                 rowIds_,
                                 stats_,
                                 blobLocReader_,
                                 buffers_,
                                 opDelegate_,
                                 objects == Objects::areListed,
                                 damagedFiles_,
                                 workItems};
    while (!workItems.empty()) {
      TRY(shouldContinue(opDelegate_));
      const auto item = std::move(workItems.back());
      workItems.pop_back();
      TRY(item->process(context));
      didProcessItem();
    }
    return {};
  }));
  LOG_INFO("inserted backup record {} ({} of {}): {:.1f}s, {} items", creationDate(record),
           countOfLoadedBackupRecords_ + 1, countOfBackupRecords_,
           std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
           itemsProcessed_ - itemsBefore);
  return {};
}

Result<> BackupSetDBLoader::blameObject(const Error& error, const StorageLocationFS& slfs,
                                        const std::string& backupPlanUUID, OpDelegate* opDelegate) {
  if (error.code() == code::kStopped || error.domain() == kSQLiteErrorDomain || isPassingTrouble(error))
    return fail(error);
  TRY(shouldContinue(opDelegate));
  // When the directory can't be listed, either, a disk was pulled out, or a login ended.
  if (!error.isNotFound())
    TRY(slfs.itemsByNameInDirectoryWithRelativePath(BackupSetPaths(backupPlanUUID).directory(), opDelegate));
  return {};
}

Result<> BackupSetDBLoader::insertUnreadableBackupRecord(const BackupRecord& record, const std::string& relativePath,
                                                         const std::string& backupFolderUUID,
                                                         const std::optional<std::string>& badObject) {
  return inTransaction([&](Connection& db) -> Result<> {
    TRY(deleteBackupRecord(db, relativePath));
    TRY(db.execute("INSERT INTO backup_records (backup_folder_uuid, relative_path, date_created, is_complete, "
                   "unreadable) VALUES (?, ?, ?, ?, 1)",
                   backupFolderUUID, relativePath,
                   static_cast<double>(wholeSecondsSince1970(record.creationDate.value_or(Date()))),
                   record.isComplete));
    if (badObject)
      TRY(db.execute("INSERT INTO absent_trees (backup_record_id, path) VALUES (?, ?)", db.lastInsertRowId(),
                     *badObject));
    return {};
  });
}

}  // namespace kiv
