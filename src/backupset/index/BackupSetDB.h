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
#include "storage/Item.h"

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

// Readable records are all but those that are missing, are being stored or deleted, or could not be read when the index
// was rebuilt.
enum class WhichRecords { all, readable };

enum class BlobPacks {
  stored,  // as far as the index knows
  lost,    // found to be gone from the storage location
};

struct BackupRecordTotals {
  // The sums over the newest complete record of each folder.
  struct Contents {
    uint64_t containedFilesCount = 0;
    uint64_t totalSize = 0;
  };
  uint64_t backupRecordCount = 0;
  std::optional<Contents> contents;  // absent when one of these records lacks its figures
};

// The local index of what one backup set holds at its storage location, where each object lies and what refers to it: a
// SQLite file in the set's cache directory. It can always be rebuilt from storage. Any thread may call; several
// instances may be open on one file.
//
// A lookup that finds nothing gives an absent value, or the error -2 where the caller needs the row. "Newest" is the
// highest row id; "valid" copies may be reused.
//
// Each member function is one block of statements. Their SQL is in one file per subject: BlobIndex, TreeIndex,
// RecordQueries, Removal. The rebuild and others combine several steps in blocks of their own. The functions for this
// take the Connection& of a block, and are in the headers BlobIndex, TreeIndex, Removal, Schema, Names and ObjectLocks;
// run them with inDatabase or inTransaction. Upkeep and Search take the index itself, so that others can use it between
// their blocks.
class BackupSetDB final {
 public:
  // Creates or upgrades the file. A damaged file is replaced by an empty one, unless another instance has it open; a
  // marker file tells of the replacement until the index is rebuilt.
  static Result<std::unique_ptr<BackupSetDB>> open(const std::string& cacheDir,
                                                   std::string_view storageLocationProviderType);

  static std::string dbPath(const std::string& cacheDir);
  static bool exists(const std::string& cacheDir);  // also true when the file can't be examined: open() tells why
  // Deletes the file with its log and its marker. Fails while an instance is open.
  static Result<> deleteFiles(const std::string& cacheDir);
  // Prepares an index that is to be built anew. It still knows which records there were, as the file of a record may be
  // away just now. A damaged index is deleted.
  static Result<> forgetObjects(const std::string& cacheDir, std::string_view storageLocationProviderType);
  // Calls forgetObjects(), and removes all other files of the directory but the set's keys: if the storage location has
  // lost these, no other copy is left.
  static Result<> clearCache(const std::string& cacheDir, std::string_view storageLocationProviderType);
  static bool recreatedAfterOpenErrorMarkerExists(const std::string& cacheDir);
  static void removeRecreatedAfterOpenErrorMarker(const std::string& cacheDir);

  bool recreatedAfterOpenError() const { return recreatedAfterOpenError_; }  // when this instance was opened
  const std::string& path() const { return database_->path(); }

  // The index is initialized when it holds the whole set. The loader calls setInitialized() when it has finished.
  Result<bool> isInitialized();
  Result<> setInitialized();
  Result<std::optional<Date>> dateOfInitialization();

  // Both functions take a block, Connection& -> Result<T>, and return its result. In inDatabase every statement commits
  // by itself. inTransaction is one transaction, which an error rolls back, and which survives a power cut with
  // Durability::full.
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
    if (result.has_value() && durability == Durability::full) TRY(waitingRows_.waitForDisk());
    return result;
  }
  void interrupt() { database_->interrupt(); }  // from any thread: the running statement fails with SQLite's code 9

  // --- Blobs and packs (BlobIndex.cpp) ---
  // Finds the newest valid copy in a pack of that storage class, whether the pack is stored already or not.
  Result<std::optional<PackedBlobEntry>> blobLocForNewestValidPackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass);
  // The oldest valid standalone copy.
  Result<std::optional<UnpackedBlobEntry>> validUnpackedBlobWithBlobIdentifier(const std::string& blobIdentifier,
                                                                               const std::string& storageClass);
  Result<> updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey, int32_t compressionType);
  Result<> setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId);
  Result<> setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId);
  Result<> setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath);
  // Updates the row of the same path if there is one.
  Result<> insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                      const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil,
                                      const std::optional<std::string>& versionIds);
  // Lookups find a pack and its objects at once. The pack counts as stored when it is committed. The rows come into the
  // file a little later, in the order in which they were added; makeDurable() waits until they are there.
  Result<int64_t> insertUncommittedPackFileWithRelativePath(const std::string& relativePath, bool isLargePack,
                                                            const std::string& storageClass);
  Result<> insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId);
  // To be called before the pack's file is stored: without the row, clean-up would not find the file after a crash.
  Result<> packFileWillBeStored(int64_t packFileDbId) { return waitingRows_.packWillBeStored(packFileDbId); }
  Result<> commitPackFileWithDbId(int64_t packFileDbId, uint64_t size, const std::optional<std::string>& itemChecksum,
                                  std::optional<Date> lockedUntil) {
    return waitingRows_.packIsStored(packFileDbId, size, itemChecksum, lockedUntil);
  }
  // Makes all rows that were added before the call survive a power cut. A record that needs them may be stored then.
  Result<> makeDurable() {
    return inTransaction([](Connection&) { return Result<>(); }, Durability::full);
  }

  // --- Trees and records (TreeIndex.cpp) ---
  // A tree or record that refers to an unknown object is refused with code::kInternalError.
  Result<std::optional<BlobLoc>> blobLocForNewestValidTreeWithBlobIdentifier(const std::string& blobIdentifier);
  Result<> setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc);
  // The storage class is the one in which the tree's standalone blobs are looked up.
  using TreeReferences = std::vector<WaitingRows::Reference>;
  Result<TreeReferences> referencesOfTree(const Tree& tree, const std::string& storageClass);
  Result<> insertTree(const BlobLoc& blobLoc, int64_t packFileDbId, TreeReferences references);
  // A record imported from version 5 also needs the place where its root tree is stored.
  Result<> insertBackupRecord(const BackupRecord& record, const std::optional<std::string>& itemChecksum,
                              const BlobLoc* kiv5TreeBlobLoc = nullptr);
  Result<int64_t> dbIdForBackupRecordWithRelativePath(const std::string& relativePath);  // -2: there is none
  // Called before and after a record is uploaded. In between, the index has the record and counts it as unreadable:
  // after a crash or a lost reply its file may be there, listed or not yet, and nobody may remove what it needs.
  Result<> backupRecordWillBeStored(const BackupRecord& record);
  Result<> backupRecordIsStored(const std::string& relativePath, const std::optional<std::string>& itemChecksum);

  // --- Which records there are, and how much the set holds (RecordQueries.cpp) ---
  Result<std::vector<std::string>> relativePathsOfBackupRecords();  // of all folders, unreadable ones too
  Result<std::vector<std::string>> relativePathsOfBackupRecordsBeingStored();
  // Records that are not at the storage location, although this agent didn't delete them. Oldest first.
  Result<std::vector<std::string>> relativePathsOfMissingBackupRecords();
  // Whether the index once had this record, and removed it. It may be there again.
  Result<bool> hadBackupRecord(const std::string& relativePath);
  // Relative paths of a folder's records, newest first.
  Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, WhichRecords which);
  // The readable records that are not known to lack a tree or data.
  Result<std::vector<std::string>> relativePathsOfWholeBackupRecordsForBackupFolderUUID(
      const std::string& backupFolderUUID);
  Result<std::vector<std::string>> relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
      const std::string& backupFolderUUID, WhichRecords which);
  // The newest record, if there is one.
  Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, WhichRecords which);
  Result<std::optional<std::string>> relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, WhichRecords which);
  Result<std::optional<std::string>> relativePathOfLatestIncompleteBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, WhichRecords which);
  Result<uint64_t> countOfUnreadableBackupRecords();
  // While some records can't be read, or refer to a tree that was absent or damaged when they were loaded, nobody knows
  // what they need: nothing may be removed as unreferenced. Leaves out those for which only files are lost that were
  // given up.
  Result<std::set<std::string>> relativePathsOfBackupRecordsWithUnknownNeeds();
  // The directories in which such trees should be.
  Result<std::set<std::string>> directoriesOfAbsentTrees();
  // Missing and damaged records, and the packs of such trees. After the second call, nobody waits for these files any
  // more, also when the index is built anew. What gets lost later is waited for.
  Result<std::vector<std::string>> relativePathsOfLostFiles();
  Result<> giveUpLostFiles();
  Result<bool> hasGivenUpFiles();
  // The trees of directories that could not be restored in full: a tree or file data are lost, there or further down.
  Result<std::unordered_set<std::string>> identifiersOfTreesThatLackData();
  Result<BackupRecordTotals> backupRecordTotals();
  // The size of all pack files and standalone blobs.
  Result<uint64_t> totalStoredBytes();
  Result<uint64_t> totalStoredBytesForStorageClass(const std::string& storageClass);
  // The size of the files that something refers to. Others may still be there because they are locked. For all storage
  // classes, or for one.
  Result<uint64_t> neededBytes(const std::optional<std::string>& storageClass = {});

  // --- What leaves the set (Removal.cpp) ---
  // Records go first, and then whatever no record reaches any more. Each step looks at the rows that the step before
  // has left: trees from the top down, blobs in packs, pack files, standalone blobs. BackupSetCleaner removes the
  // objects from storage.

  // To be called before the record's file is removed: a record whose file disappears without this call is only missing,
  // and keeps its data. False for a record that is missing already, which may come back and then needs its data.
  Result<bool> markBackupRecordForDeletion(const std::string& relativePath);
  Result<> backupRecordStays(const std::string& relativePath);  // when its deletion is given up
  // Deletes the record and its references, but nothing that it refers to. -2 when there is no such record.
  Result<> deleteBackupRecordWithRelativePath(const std::string& relativePath);
  // How long missing records keep their data. Their files may come back, as when a set is copied or a disk is
  // repaired. Others may also have deleted them for good.
  static constexpr std::chrono::days kLongestAbsence{90};
  // Takes all records that are not at the storage location. Forgets those that this agent was about to delete, or that
  // have been missing for too long. Of the time between two calls, a month counts at most: the clock may be ahead. True
  // if records are back and have to be loaded, because the index has only their paths.
  Result<bool> setMissingBackupRecords(const std::set<std::string>& relativePaths);
  // True if nothing was added and no record went since the last removal of unreferenced data. Another removal would
  // find nothing then, and takes seconds for millions of files. False after a day, since locks end by themselves.
  Result<bool> isAsAfterRemoval();
  Result<> unreferencedDataWasRemoved();
  // Looks at trees with row ids below the given one, downwards. Children are stored earlier, and have lower row ids.
  Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit);
  Result<> deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs);
  Result<bool> containsUnreferencedPackedBlobs();
  Result<> deleteUnreferencedPackedBlobs();
  // Both lists leave out locked files. Unknown files are those that no record explained when the index was rebuilt. The
  // listed files may be removed from storage: the changes that made them unreferenced survive a power cut.
  Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(bool includeUnknown);
  Result<> deletePackFileWithRelativePath(const std::string& relativePath);
  Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown);
  Result<> deleteUnpackedBlobWithRelativePath(const std::string& relativePath);

  // After a crash, makes invalid what lies in packs that were not stored, and all trees that need it, so that no new
  // record comes to need it. The next removal of unreferenced data deletes these objects, and the pack's file if it was
  // stored after all. Call this before anything else after opening for a run or a rebuild.
  Result<> setUncommittedInvalid();
  // Makes invalid all that lies in a file that is damaged or gone from storage. Records that need it aren't whole.
  Result<> setInvalidForPackFileWithRelativePath(const std::string& relativePath);
  // The packs of file data, and the standalone blobs.
  Result<std::vector<std::string>> relativePathsOfBlobPacks(BlobPacks which);
  // Records that need the pack may be whole again. Objects that are invalid stay so.
  Result<> lostPackFileIsBack(const std::string& relativePath, const Item& item);

 private:
  struct File;
  struct Leave {
    void operator()(File* file) const;
  };

  BackupSetDB(File& file, std::unique_ptr<Database> database, bool recreatedAfterOpenError);

  // A first backup looks up each of its objects, and nearly none is there. These two tell so without reading the file.
  void willAdd(const std::string& blobIdentifier);
  bool isNew(const std::string& blobIdentifier) const;

  const std::unique_ptr<File, Leave> file_;  // counts this instance until the members below have ended
  std::unique_ptr<Database> database_;
  const bool recreatedAfterOpenError_;

  WaitingRows waitingRows_{*database_};

  std::once_flag beganToAdd_;
  std::unique_ptr<NewIdentifiers> newIdentifiers_;  // of all that this instance adds
  std::atomic<bool> beganEmpty_ = false;            // the file had no objects, so newIdentifiers_ has all
};

}  // namespace kiv
