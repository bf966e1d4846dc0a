#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/BlobLoc.h"
#include "core/sqlite/Database.h"

// The dates until which stored objects are locked at the storage location, as far as they are known. These functions
// find the objects of a record or tree whose lock ends before a date (an unknown date is before any), and note new
// dates. Whoever renews locks starts with a record and goes down through its trees. The functions run inside a block of
// BackupSetDB.
namespace kiv {

// Relative paths of the pack files that hold blobs of a record or tree, and of its standalone blobs.
Result<std::vector<std::string>> packFileRelativePathsForBackupRecordPackedBlobsWithLockedUntilBefore(
    Connection& db, Date lockedUntilBefore, int64_t backupRecordDbId);
Result<std::vector<std::string>> relativePathsForBackupRecordUnpackedBlobsWithLockedUntilBefore(
    Connection& db, Date lockedUntilBefore, int64_t backupRecordDbId);
Result<std::vector<std::string>> packFileRelativePathsForPackedBlobsForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                                    Date lockedUntilBefore);
Result<std::vector<std::string>> relativePathsForUnpackedBlobsForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                              Date lockedUntilBefore);
// Absent when the lock of the tree's own pack file lasts.
Result<std::optional<std::string>> packFileRelativePathForTreeWithDbId(Connection& db, int64_t treeDbId,
                                                                       Date lockedUntilBefore);

Result<std::vector<int64_t>> dbIdsForBackupRecordTreesWithBackupRecordDbId(Connection& db, int64_t backupRecordDbId);
Result<std::vector<int64_t>> referredToTreeDbIdsForTreeDbId(Connection& db, int64_t treeDbId);

// These set the date even when the known one is later, and for invalid objects too, which may still be needed. They
// fail with -2 when there is no such object.
Result<> updateLockedUntilForPackFileWithRelativePath(Connection& db, const std::string& relativePath, Date date);
Result<> updateLockedUntilForUnpackedBlobWithRelativePath(Connection& db, const std::string& relativePath, Date date);
Result<> updateLockedUntilForBlobLoc(Connection& db, const BlobLoc& blobLoc, Date date);

}  // namespace kiv
