#pragma once

#include <set>
#include <vector>

#include "backupset/index/BackupSetDB.h"
#include "backupset/read/DBLStats.h"

// Trees and backup records, and the references from them to trees and blobs, which clean-up, object locks and search
// walk. These run inside a block of BackupSetDB. Those that give a row id fail with -2 when there is no such row.
namespace kiv {

// What a tree or the root node of a record refers to, by row ids. A child's ACL and extended attributes are referred to
// under its name followed by "/acl" and "/xattrs"; the root node's name is ".".
struct References {
  struct ToTree {
    int64_t nameDbId;  // not kept for a record
    int64_t treeDbId;
  };
  struct ToBlob {
    int64_t nameDbId;
    uint64_t index;
    int64_t blobDbId;
  };
  std::vector<ToTree> trees;
  std::vector<ToBlob> packedBlobs, unpackedBlobs;
  std::set<std::string> packsOfAbsentTrees;  // or "directory/?" where nobody knows the pack

  Result<> add(Connection& db, const WaitingRows::Reference& reference, int64_t dbId);
};

Result<int64_t> selectDbIdForNewestTreeWithBlobLoc(Connection& db, const BlobLoc& blobLoc,  // valid or not
                                                   DBLStats* stats = nullptr);

// A value of backup_records.unreadable. Schema.cpp explains them all.
inline constexpr int64_t kRecordIsBeingStored = 2;

// --- Adding, in a transaction: a tree or record must not stay without its references ---
// Trees that the writer adds have this in place of their folder's UUID.
inline constexpr std::string_view kUnusedFolderUUID = "unused";

// A tree that is already there keeps the references it has.
Result<int64_t> insertTreeWithBlobLoc(Connection& db, const BlobLoc& blobLoc, int64_t packFileDbId,
                                      std::string_view backupFolderUUID, const References& references);
Result<int64_t> insertBackupRecord(Connection& db, const BackupRecord& record,
                                   const std::optional<std::string>& itemChecksum, const References& references);
// Deletes the record with its references. False when there is no such record.
Result<bool> deleteBackupRecord(Connection& db, const std::string& relativePath);

}  // namespace kiv
