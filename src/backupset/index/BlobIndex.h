#pragma once

#include <map>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/DBLStats.h"

// Where the copies of blobs lie: standalone objects ("unpacked"), pack files, and the blobs in packs.
// These run inside a block of BackupSetDB. Those that give a row id fail with -2 when there is no such row.
// "Newest" is the highest row id; "valid" copies may be reused.
namespace kiv {

struct FoundUnpackedBlob {
  int64_t dbId = 0;
  std::optional<BlobLoc> blobLoc;  // absent: encryption and compression are not known
};

// --- By identifier, for deduplication ---
// Prefers the newest copy whose encryption and compression are known.
Result<FoundUnpackedBlob> selectDbIdForNewestValidUnpackedBlobWithBlobIdentifier(Connection& db,
                                                                                 const std::string& blobIdentifier,
                                                                                 const std::string& storageClass);

// --- By place ---
Result<int64_t> selectDbIdForPackFileWithRelativePath(Connection& db, std::string_view relativePath,
                                                      DBLStats* stats = nullptr);
Result<int64_t> selectDbIdForNewestValidPackedBlobLoc(Connection& db, const BlobLoc& blobLoc,
                                                      DBLStats* stats = nullptr);
Result<int64_t> selectDbIdForNewestPackedBlobLoc(Connection& db, const BlobLoc& blobLoc);  // valid or not
Result<int64_t> selectDbIdForNewestValidUnpackedBlobWithRelativePath(Connection& db, std::string_view relativePath,
                                                                     std::optional<std::string_view> storageClass = {});
// The row that a reference to this standalone blob names: the one at its own path, valid or not, else the newest valid
// copy.
Result<int64_t> selectDbIdForReferencedUnpackedBlobLoc(Connection& db, const BlobLoc& blobLoc,
                                                       std::string_view storageClass);

// --- Pack files and what is in them ---
// The lengths of all pack files and standalone blobs in a directory, by file name.
Result<std::map<std::string, uint64_t>> lengthsOfFiles(Connection& db, const std::string& directory);
// Reserves that many row ids for the caller, and gives the first one.
Result<int64_t> reservePackFileDbIds(Connection& db, int64_t count);
// insertUncommittedPackFile fails if the path or the row id is there already. insertCommittedPackFileWithRelativePath
// then marks the existing row as stored.
Result<> insertUncommittedPackFile(Connection& db, int64_t dbId, const std::string& relativePath, bool isLargePack,
                                   const std::string& storageClass);
Result<int64_t> insertCommittedPackFileWithRelativePath(Connection& db, const std::string& relativePath,
                                                        bool isLargePack, const std::string& storageClass,
                                                        uint64_t size, const std::optional<std::string>& itemChecksum,
                                                        std::optional<Date> lockedUntil,
                                                        const std::optional<std::string>& versionIds);
Result<> commitPackFileWithDbId(Connection& db, int64_t packFileDbId, uint64_t size,
                                const std::optional<std::string>& itemChecksum, std::optional<Date> lockedUntil);
Result<int64_t> insertPackedBlobLoc(Connection& db, const BlobLoc& blobLoc, int64_t packFileDbId);

// --- Standalone blobs ---
// Updates the row of this path and makes it valid, or adds it.
Result<int64_t> insertValidUnpackedBlobLoc(Connection& db, const BlobLoc& blobLoc, const std::string& storageClass,
                                           const std::optional<std::string>& itemChecksum,
                                           std::optional<Date> lockedUntil,
                                           const std::optional<std::string>& versionIds);
// For an object found in a listing, which doesn't tell encryption and compression. Makes an existing row valid again.
Result<int64_t> insertValidUnpackedBlobWithBlobIdentifier(Connection& db, const std::string& blobIdentifier,
                                                          const std::string& relativePath,
                                                          const std::string& storageClass, uint64_t length,
                                                          const std::optional<std::string>& itemChecksum);
// Fills in what a listing didn't tell, from a node that refers to the blob.
Result<int64_t> updateNewestValidUnpackedBlobWithBlobLoc(Connection& db, const BlobLoc& blobLoc,
                                                         DBLStats* stats = nullptr);

}  // namespace kiv
