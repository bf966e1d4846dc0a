#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "backupset/format/BlobLoc.h"
#include "backupset/format/Tree.h"
#include "backupset/index/NewIdentifiers.h"
#include "backupset/index/WaitingRows.h"
#include "core/sqlite/Database.h"

namespace kiv {

struct PackedBlobEntry {
  BlobLoc blobLoc;
  int64_t packedBlobDbId = 0;  // may be 0 as long as the pack is not committed
  bool packFileIsCommitted = false;
  std::optional<Date> lockedUntil;
};

struct UnpackedBlobEntry {
  std::string relativePath;
  uint64_t length = 0;
  std::optional<bool> stretchEncryptionKey;  // absent: not known
  std::optional<int32_t> compressionType;    // absent: not known
  std::optional<std::string> itemChecksum;
  int64_t unpackedBlobDbId = 0;
  std::optional<Date> lockedUntil;
};

struct UnreferencedFile {
  std::string relativePath;
  std::optional<std::string> versionIds;
  bool isUnknown = false;  // no record explained it when the index was built
};

struct UnreferencedTrees {
  std::vector<BlobLoc> blobLocs;
  int64_t highestTreeDbId = 0;  // the bound for the next call
};

struct BackupRecordTotals {
  // Of the newest complete record of each folder.
  struct Contents {
    uint64_t containedFilesCount = 0;
    uint64_t totalSize = 0;
  };
  uint64_t backupRecordCount = 0;
  std::optional<Contents> contents;  // absent when one of these records doesn't tell
};

// The local index of what one backup set holds at its storage location, where each object lies and what refers to it: a
// SQLite file in the set's cache directory. It can always be rebuilt from storage. Any thread may call; several
// instances may be open on one file.
//
// What is looked up and not there is an absent value, or the error -2 where an operation needs it. "Newest" is the
// highest row id; "valid" copies may be reused.
//
// Each member is one block. Their SQL is in one file per subject: BlobIndex, TreeIndex, RecordQueries, Removal. What
// the rebuild and others put together to blocks of their own is in functions that take the Connection& of a block, in
// the headers of the same names and in Schema, Names and ObjectLocks; run these with inDatabase or inTransaction.
// Upkeep and Search take the index itself, so that others can use it between their blocks.
class BackupSetDB final {
 public:
  // Creates or upgrades the file. A damaged one is replaced by an empty one, unless another instance has it open; a
  // marker file remembers that until the index is rebuilt.
  static Result<std::unique_ptr<BackupSetDB>> open(const std::string& cacheDir,
                                                   std::string_view storageLocationProviderType);

  static std::string dbPath(const std::string& cacheDir);
  static bool exists(const std::string& cacheDir);  // also when it can't be looked at: opening it tells why
  // With all that belongs to it. Fails while an instance is open.
  static Result<> deleteFiles(const std::string& cacheDir);
  // For an index that is to be built anew. It still knows which records there were, as one may be away just now. A
  // damaged file is deleted.
  static Result<> forgetObjects(const std::string& cacheDir, std::string_view storageLocationProviderType);
  // The same, and removes all else that the directory has.
  static Result<> clearCache(const std::string& cacheDir, std::string_view storageLocationProviderType);
  static bool recreatedAfterOpenErrorMarkerExists(const std::string& cacheDir);
  static void removeRecreatedAfterOpenErrorMarker(const std::string& cacheDir);

  bool recreatedAfterOpenError() const { return recreatedAfterOpenError_; }  // by this opening
  const std::string& path() const { return database_->path(); }

  // Whether the index holds all of the set. The loader says so when it has finished.
  Result<bool> isInitialized();
  Result<> setInitialized();
  Result<std::optional<Date>> dateOfInitialization();

  // Both take a block Connection& -> Result<T> and return what it returns. In the first every statement commits by
  // itself; the second is one transaction, which an error rolls back. With full durability it survives a power cut.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    return database_->inDatabase([&](Connection& db) -> std::invoke_result_t<Block, Connection&> {
      if (!waitingRows_.isEmpty()) TRY(waitingRows_.inTransaction(db, [] { return Result<>(); }));
      return block(db);
    });
  }
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    auto result = database_->inDatabase(
        [&](Connection& db) { return waitingRows_.inTransaction(db, [&] { return block(db); }); });
    if (result && durability == Durability::full) TRY(waitingRows_.waitForDisk());
    return result;
  }
  void interrupt() { database_->interrupt(); }  // from any thread: the running statement fails with 9

  // --- Blobs and packs (BlobIndex.cpp) ---
  // The newest valid copy in a pack of that storage class, stored yet or not.
  Result<std::optional<PackedBlobEntry>> blobLocForNewestValidPackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass);
  // The oldest valid standalone copy.
  Result<std::optional<UnpackedBlobEntry>> validUnpackedBlobWithBlobIdentifier(const std::string& blobIdentifier,
                                                                               const std::string& storageClass);
  Result<> updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey, int32_t compressionType,
                                      bool unknown);
  Result<> setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId);
  Result<> setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId);
  Result<> setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath);
  // Updates the row of the same path if there is one.
  Result<> insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                      const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil,
                                      const std::optional<std::string>& versionIds);
  // A pack and its objects are known at once, and count as stored when the pack is committed. All this comes into the
  // file a little later, and in this order. What must be there when, makeDurable() and packFileWillBeStored() see to.
  Result<int64_t> insertUncommittedPackFileWithRelativePath(const std::string& relativePath, bool isLargePack,
                                                            const std::string& storageClass);
  Result<> insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId);
  // Otherwise clean-up would not find the file, should nothing more come of this.
  Result<> packFileWillBeStored(int64_t packFileDbId) { return waitingRows_.packWillBeStored(packFileDbId); }
  Result<> commitPackFileWithDbId(int64_t packFileDbId, uint64_t size, const std::optional<std::string>& itemChecksum,
                                  std::optional<Date> lockedUntil) {
    return waitingRows_.packIsStored(packFileDbId, size, itemChecksum, lockedUntil);
  }
  // All that was put before the call survives a power cut. A record that needs it may be stored then.
  Result<> makeDurable() {
    return inTransaction([](Connection&) { return Result<>(); }, Durability::full);
  }

  // --- Trees and records (TreeIndex.cpp) ---
  // One that names something unknown is refused with this code.
  static constexpr int64_t kUnknownObject = -50;
  Result<std::optional<BlobLoc>> blobLocForNewestValidTreeWithBlobIdentifier(const std::string& blobIdentifier);
  Result<> setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc);
  // The storage class is the one in which the tree's standalone blobs are looked up.
  using TreeReferences = std::vector<WaitingRows::Reference>;
  Result<TreeReferences> referencesOfTree(const Tree& tree, const std::string& storageClass);
  Result<> insertTree(const BlobLoc& blobLoc, int64_t packFileDbId, TreeReferences references);
  // For a record imported from version 5 also where its root tree is stored.
  Result<> insertBackupRecord(const BackupRecord& record, const std::optional<std::string>& itemChecksum,
                              const BlobLoc* kiv5TreeBlobLoc = nullptr);
  Result<int64_t> dbIdForBackupRecordWithRelativePath(const std::string& relativePath);  // -2
  // For a record that is uploaded. The index has it before, and counts it as unreadable until it is stored: after a
  // crash or a lost reply its file may be there, listed or not yet, and nobody may take what it needs for unused.
  Result<> backupRecordWillBeStored(const BackupRecord& record);
  Result<> backupRecordIsStored(const std::string& relativePath, const std::optional<std::string>& itemChecksum);

  // --- Which records there are, and how much the set holds (RecordQueries.cpp) ---
  Result<std::vector<std::string>> relativePathsOfBackupRecords();  // of all folders, unreadable ones too
  Result<std::vector<std::string>> relativePathsOfBackupRecordsBeingStored();
  // Not at the storage location, and not because this agent deleted them. Oldest first.
  Result<std::vector<std::string>> relativePathsOfMissingBackupRecords();
  // Relative paths of a folder's records, newest first. Unreadable ones are those that are missing, or could not be
  // read when the index was rebuilt.
  Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  // The readable records that are not known to lack a tree or data.
  Result<std::vector<std::string>> relativePathsOfWholeBackupRecordsForBackupFolderUUID(
      const std::string& backupFolderUUID);
  Result<std::vector<std::string>> relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  // The newest record, if there is one.
  Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  Result<std::optional<std::string>> relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  Result<std::optional<std::string>> relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  // While there are any, nobody knows what they need: nothing may be removed as unreferenced.
  Result<uint64_t> countOfUnreadableBackupRecords();
  // The same holds while a tree or record refers to a tree that was absent when it was loaded. These are the
  // directories in which the packs of such trees should be, and other files without which a record can't be read.
  Result<std::vector<std::string>> directoriesOfAbsentTrees();
  Result<std::unordered_set<std::string>> identifiersOfTreesAboveAbsentOnes();
  Result<BackupRecordTotals> backupRecordTotals();
  // The size of all pack files and standalone blobs.
  Result<uint64_t> totalStoredBytes();
  Result<uint64_t> totalStoredBytesForStorageClass(const std::string& storageClass);
  // Without files that nothing refers to, such as locked ones. Of all storage classes, or of one.
  Result<uint64_t> neededBytes(const std::optional<std::string>& storageClass = {});

  // --- What leaves the set (Removal.cpp) ---
  // Records, and then whatever no record reaches any more. That goes step by step, since each looks at the rows that
  // the one before has left: trees from above to below, blobs in packs, pack files, standalone blobs. The objects are
  // removed by BackupSetCleaner.

  // To be called before the record's file is removed: only a record that this agent deletes is gone when its file is.
  // False for one that is missing, which may come back and needs its data then.
  Result<bool> backupRecordWillBeDeleted(const std::string& relativePath);
  Result<> backupRecordStays(const std::string& relativePath);  // after all
  // With its references. What it referred to stays. -2 when there is no such record.
  Result<> deleteBackupRecordWithRelativePath(const std::string& relativePath);
  // Records whose files are away, as while a set is copied or a disk is repaired, keep their data for so long. They may
  // also have been deleted by others, who told nobody.
  static constexpr std::chrono::days kLongestAbsence{90};
  // These, and no others, are not at the storage location. Forgets those that this agent was about to delete, or that
  // have been away for too long. Whether some are back of which nobody knows what they need; they have to be loaded.
  Result<bool> setMissingBackupRecords(const std::set<std::string>& relativePaths);
  // Whether nothing was put and no record went since the last removal, so that another one would find nothing: it takes
  // seconds for millions of files. False after a day, since locks end by themselves.
  Result<bool> isAsAfterRemoval();
  Result<> unreferencedDataWasRemoved();
  // Starts below the tree with that row id and goes down. Below means stored earlier: children are.
  Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit);
  Result<> deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs);
  Result<bool> containsUnreferencedPackedBlobs();
  Result<> deleteUnreferencedPackedBlobs();
  // Neither lists what is still locked. Unknown ones are those that no record explains after a rebuild. The files
  // listed may be removed from storage: that nothing needs them is durable.
  Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(bool includeUnknown);
  Result<> deletePackFileWithRelativePath(const std::string& relativePath);
  Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown);
  Result<> deleteUnpackedBlobWithRelativePath(const std::string& relativePath);

  // Takes what a crash kept from being stored, and all trees that need it, out of reuse, so that no new record comes to
  // need it. The next removal of unreferenced data deletes them, and the pack's object if it was stored after all. Call
  // it before anything else after opening for a run or a rebuild.
  Result<> setUncommittedInvalid();
  // The same for all that lies in a pack that is gone from storage or damaged. Records that need it aren't whole.
  Result<> setInvalidForPackFileWithRelativePath(const std::string& relativePath);

 private:
  struct File;
  struct Leave {
    void operator()(File* file) const;
  };

  BackupSetDB(File& file, std::unique_ptr<Database> database, bool recreatedAfterOpenError);

  // A first backup asks for each of its objects, and the answer is nearly always no. This knows it without the file.
  void willAdd(const std::string& blobIdentifier);
  bool isNew(const std::string& blobIdentifier) const;

  const std::unique_ptr<File, Leave> file_;  // counts this instance until all below has ended
  std::unique_ptr<Database> database_;
  const bool recreatedAfterOpenError_;

  WaitingRows waitingRows_{*database_};

  std::once_flag beganToAdd_;
  std::unique_ptr<NewIdentifiers> newIdentifiers_;  // of all that this instance adds
  std::atomic<bool> beganEmpty_ = false;            // the file had no objects, so these are all
};

}  // namespace kiv
