#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "backupset/format/BlobLoc.h"
#include "backupset/format/Tree.h"
#include "core/base/Result.h"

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
};

struct UnreferencedTrees {
  std::vector<BlobLoc> blobLocs;
  int64_t highestTreeDbId = 0;  // the bound for the next call
};

// What the writer of a backup set needs to know of the set: where each object lies and what refers to it.
// Any thread may call. What is looked up and not there is an absent value, or -2 where an operation needs it.
// A tree or record that names something unknown is refused with kUnknownObject.
class BackupSetIndex {
 public:
  static constexpr int64_t kUnknownObject = -50;

  virtual ~BackupSetIndex() = default;

  // The newest valid copy in a pack of that storage class, stored yet or not.
  virtual Result<std::optional<PackedBlobEntry>> blobLocForNewestValidPackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) = 0;
  // The oldest valid standalone copy.
  virtual Result<std::optional<UnpackedBlobEntry>> validUnpackedBlobWithBlobIdentifier(
      const std::string& blobIdentifier, const std::string& storageClass) = 0;
  virtual Result<std::optional<BlobLoc>> blobLocForNewestValidTreeWithBlobIdentifier(
      const std::string& blobIdentifier) = 0;

  virtual Result<> updateUnpackedBlobWithDbId(int64_t unpackedBlobDbId, bool stretchEncryptionKey,
                                              int32_t compressionType, bool unknown) = 0;
  virtual Result<> setValidForPackedBlobDbId(bool valid, int64_t packedBlobDbId) = 0;
  virtual Result<> setValidForUnpackedBlobDbId(bool valid, int64_t unpackedBlobDbId) = 0;
  virtual Result<> setValidForUnpackedBlobWithRelativePath(bool valid, const std::string& relativePath) = 0;
  virtual Result<> setValidForTreeWithBlobLoc(bool valid, const BlobLoc& blobLoc) = 0;

  // Updates the row of the same path if there is one.
  virtual Result<> insertValidUnpackedBlobLoc(const BlobLoc& blobLoc, const std::string& storageClass,
                                              const std::optional<std::string>& itemChecksum,
                                              std::optional<Date> lockedUntil,
                                              const std::optional<std::string>& versionIds) = 0;

  // A pack and its objects become known when the first object is added, and count as stored when committed.
  virtual Result<int64_t> insertUncommittedPackFileWithRelativePath(const std::string& relativePath, bool isLargePack,
                                                                    const std::string& storageClass) = 0;
  virtual Result<> insertPackedBlobLoc(const BlobLoc& blobLoc, int64_t packFileDbId) = 0;
  // The storage class is the one in which the tree's standalone blobs are looked up.
  virtual Result<> insertTree(const Tree& tree, const BlobLoc& blobLoc, int64_t packFileDbId,
                              const std::string& storageClass) = 0;
  // Durable when it returns.
  virtual Result<> commitPackFileWithDbId(int64_t packFileDbId, uint64_t size,
                                          const std::optional<std::string>& itemChecksum,
                                          std::optional<Date> lockedUntil) = 0;

  virtual Result<> insertBackupRecord(const BackupRecord& record, const std::optional<std::string>& itemChecksum) = 0;
  virtual Result<> deleteBackupRecordWithRelativePath(const std::string& relativePath) = 0;  // unknown: -2
  virtual Result<std::vector<std::string>> reverseChronoBackupRecordRelativePathsForBackupFolderUUID(
      const std::string& backupFolderUUID, bool includeUnreadable) = 0;

  virtual Result<uint64_t> totalStoredBytes() = 0;

  // Records that could not be read when the index was rebuilt. While there are any, nobody knows what they need:
  // nothing may be removed as unreferenced.
  virtual Result<uint64_t> countOfUnreadableBackupRecords() = 0;
  // What no record reaches any more, locked objects left out. The files listed may be removed from storage: that
  // nothing needs them is durable.
  virtual Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(int64_t treeDbId, int limit) = 0;
  virtual Result<> deleteTreesWithBlobLocs(const std::vector<BlobLoc>& blobLocs) = 0;
  virtual Result<> deleteUnreferencedPackedBlobs() = 0;
  virtual Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(bool includeUnknown) = 0;
  virtual Result<> deletePackFileWithRelativePath(const std::string& relativePath) = 0;
  virtual Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(bool includeUnknown) = 0;
  virtual Result<> deleteUnpackedBlobWithRelativePath(const std::string& relativePath) = 0;
  virtual Result<> updateLockedUntilForUnpackedBlobWithRelativePath(const std::string& relativePath, Date date) = 0;
};

}  // namespace kiv
