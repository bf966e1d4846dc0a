#pragma once

#include "backupset/write/BackupSetIndex.h"
#include "core/sqlite/Database.h"

// What leaves a backup set: records, and then whatever no record reaches any more. That goes step by step, since each
// looks at the rows that the one before has left: trees from above to below, blobs in packs, pack files, standalone
// blobs. The writer removes the objects. These run inside a transaction of BackupSetDB.
namespace kiv {

// With its references. What it referred to stays. -2 when there is no such record.
Result<> deleteBackupRecordWithRelativePath(Connection& db, const std::string& relativePath);

// --- What no record needs ---
// Starts below the tree with that row id and goes down. Below means stored earlier: children are.
Result<UnreferencedTrees> unreferencedTreeBlobLocsBelowTreeDbId(Connection& db, int64_t treeDbId, int limit);
Result<> deleteTreesWithBlobLocs(Connection& db, const std::vector<BlobLoc>& blobLocs);
Result<> deleteUnreferencedPackedBlobs(Connection& db);
// Neither lists what is still locked. Unknown ones are those below.
Result<std::vector<UnreferencedFile>> unreferencedPackFilesWithIncludeUnknown(Connection& db, bool includeUnknown);
Result<> deletePackFileWithRelativePath(Connection& db, const std::string& relativePath);
Result<std::vector<UnreferencedFile>> unreferencedUnpackedBlobsWithIncludeUnknown(Connection& db, bool includeUnknown);
Result<> deleteUnpackedBlobWithRelativePath(Connection& db, const std::string& relativePath);

// --- After a crash ---
// Takes what was never stored, and all trees that need it, out of reuse, so that no new record comes to need it. The
// next removal of unreferenced data deletes them, and the pack's object if it was stored after all.
Result<> setUncommittedInvalid(Connection& db);

// --- After a rebuild: objects that are stored, but that no record explains ---
// A standalone blob whose encryption or compression nobody told, and a pack file in which nothing is known to lie.
struct UnknownUnpackedBlobs {
  uint64_t count = 0;
  uint64_t totalSize = 0;
};
Result<UnknownUnpackedBlobs> countOfUnpackedBlobsWithNullColumnsWithTotalSize(Connection& db);
Result<> markUnreferencedUnpackedBlobsAsUnknown(Connection& db);
Result<> markUnreferencedPackFilesAsUnknown(Connection& db);
// To look at the same objects by hand.
Result<std::vector<std::string>> selectUnpackedBlobsWithNullColumns(Connection& db);
Result<std::vector<std::string>> selectPackFilesWithNullColumns(Connection& db);
Result<> deleteUnpackedBlobsWithNullColumns(Connection& db);  // both must be missing

}  // namespace kiv
