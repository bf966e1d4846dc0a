#pragma once

#include <list>
#include <map>
#include <mutex>

#include "backupset/index/RecordQueries.h"
#include "backupset/write/BackupSetIndex.h"
#include "core/sqlite/Database.h"

namespace kiv {

// The local index of what one backup set holds at its storage location: a SQLite file in the set's cache directory.
// It can always be rebuilt from storage. Any thread may call; several instances may be open on one file.
//
// The work is done by functions that take the Connection& of a block, one header per subject: Schema, Names, BlobIndex,
// TreeIndex, RecordQueries, Removal, ObjectLocks. The members here run the most used ones, each in one block; run the
// others with inDatabase or inTransaction. Upkeep and Search take the index itself, and let go of it between blocks.
class BackupSetDB final : public BackupSetIndex {
 public:
  // Creates or upgrades the file. A damaged one is replaced by an empty one, unless another instance has it open; a
  // marker file remembers that until the index is rebuilt.
  static Result<std::unique_ptr<BackupSetDB>> open(const std::string& cacheDir,
                                                   std::string_view storageLocationProviderType);
  ~BackupSetDB() override;

  static std::string dbPath(const std::string& cacheDir);
  // With all that belongs to it. Fails while an instance is open.
  static Result<> deleteFiles(const std::string& cacheDir);
  static bool recreatedAfterOpenErrorMarkerExists(const std::string& cacheDir);
  static void removeRecreatedAfterOpenErrorMarker(const std::string& cacheDir);

  bool recreatedAfterOpenError() const { return recreatedAfterOpenError_; }  // by this opening
  const std::string& path() const { return database_->path(); }

  // Whether the index holds all of the set. The loader says so when it has finished.
  Result<bool> isInitialized();
  Result<> setInitialized();

  // Both take a block Connection& -> Result<T> and return what it returns. In the first every statement commits by
  // itself; the second is one transaction, which an error rolls back. With full durability it survives a power cut.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    return database_->inDatabase([&](Connection& db) -> std::invoke_result_t<Block, Connection&> {
      if (hasWaitingBlobs()) TRY(withWaitingBlobs(db, [] { return Result<>(); }));
      return block(db);
    });
  }
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    auto result =
        database_->inDatabase([&](Connection& db) { return withWaitingBlobs(db, [&] { return block(db); }); });
    if (result && durability == Durability::full) TRY(waitForDisk());
    return result;
  }
  void interrupt() { database_->interrupt(); }  // from any thread: the running statement fails with 9

  // --- Blobs and packs ---
  Result<std::optional<PackedBlobEntry>> blobLocForNewestValidPackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) override;
  Result<std::optional<UnpackedBlobEntry>> validUnpackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) override;
  Result<> updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey, int32_t compressionType,
                                      bool unknown) override;
  Result<> setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId) override;
  Result<> setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId) override;
  Result<> setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath) override;
  Result<> insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                      const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil,
                                      const std::optional<std::string>& versionIds) override;
  Result<int64_t> insertUncommittedPackFileWithRelativePath(const std::string& relativePath, bool isLargePack,
                                                            const std::string& storageClass) override;
  Result<> insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId) override;
  Result<> commitPackFileWithDbId(int64_t packFileDbId, uint64_t size, const std::optional<std::string>& itemChecksum,
                                  std::optional<Date> lockedUntil) override;

  // --- Trees and records ---
  Result<std::optional<BlobLoc>> blobLocForNewestValidTreeWithBlobIdentifier(
      const std::string& blobIdentifier) override;
  Result<> setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc) override;
  Result<> insertTree(const Tree& tree, const BlobLoc& blobLoc, int64_t packFileDbId,
                      const std::string& storageClass) override;
  Result<> insertBackupRecord(const BackupRecord& record, const std::optional<std::string>& itemChecksum) override;
  // For a record imported from version 5: where its root tree is stored.
  Result<> insertBackupRecord(const BackupRecord& record, const BlobLoc* kiv5TreeBlobLoc,
                              const std::optional<std::string>& itemChecksum);
  Result<int64_t> dbIdForBackupRecordWithRelativePath(const std::string& relativePath);  // -2

  // --- Queries ---
  Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable) override;
  Result<std::vector<std::string>> relativePathsOfIncompleteBackupRecordsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  Result<std::optional<std::string>> relativePathOfLatestBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  Result<std::optional<std::string>> relativePathOfLatestCompleteBackupRecordForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable);
  Result<BackupRecordTotals> backupRecordTotals();
  Result<uint64_t> totalStoredBytes() override;
  Result<uint64_t> totalStoredBytesForStorageClass(const std::string& storageClass);
  Result<uint64_t> countOfUnreadableBackupRecords() override;

  // --- Removal ---
  Result<> deleteBackupRecordWithRelativePath(const std::string& relativePath) override;
  Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit) override;
  Result<> deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs) override;
  Result<> deleteUnreferencedPackedBlobs() override;
  Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(bool includeUnknown) override;
  Result<> deletePackFileWithRelativePath(const std::string& relativePath) override;
  Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown) override;
  Result<> deleteUnpackedBlobWithRelativePath(const std::string& relativePath) override;
  // Call it before anything else after opening for a run or a rebuild.
  Result<> setUncommittedInvalid();

  // --- Object locks ---
  Result<> updateLockedUntilForUnpackedBlobWithRelativePath(const std::string& relativePath, Date date) override;

 private:
  struct File;
  struct WaitingBlob {
    BlobLoc blobLoc;
    int64_t packFileDbId;
    std::string storageClass;
  };

  BackupSetDB(File& file, std::unique_ptr<Database> database, bool recreatedAfterOpenError);

  // One transaction that also writes the waiting blobs.
  template <class Block>
  auto withWaitingBlobs(Connection& db, Block&& block) -> std::invoke_result_t<Block> {
    auto result = db.savepoint([&]() -> std::invoke_result_t<Block> {
      TRY(writeWaitingBlobs(db));
      return block();
    });
    if (result) forgetWaitingBlobs();
    return result;
  }
  // Makes all commits so far survive a power cut. The others can use the index meanwhile, which SQLite's own way of
  // waiting would not allow.
  Result<> waitForDisk() const;
  bool hasWaitingBlobs();
  void enterWaitingBlob(const WaitingBlob& blob);
  Result<> writeWaitingBlobs(Connection& db);
  void forgetWaitingBlobs();

  File& file_;
  std::unique_ptr<Database> database_;
  const bool recreatedAfterOpenError_;

  // Blobs in packs that are still in memory wait here for the next transaction: a commit for each would slow a first
  // backup down, and after a crash nobody needs them. Adding one waits for no transaction.
  std::mutex waitingMutex_;  // guards all below; taken inside blocks of the database, never the other way round
  std::list<WaitingBlob> waitingBlobs_;
  std::list<WaitingBlob> blobsBeingWritten_;  // read without the mutex by the block that writes them
  std::map<std::pair<std::string_view, std::string_view>, const BlobLoc*> waitingByIdentifierAndClass_;  // of both
  std::map<int64_t, std::string> storageClassByOpenPack_;
};

}  // namespace kiv
