#pragma once

#include "backupset/index/BackupSetDB.h"

// Unknown objects are stored, but no record explained them when the index was rebuilt. They are standalone blobs whose
// encryption or compression is not known, and pack files in which no known object lies. These functions run inside a
// block of BackupSetDB, whose members remove what no record needs.
namespace kiv {

struct UnknownUnpackedBlobs {
  uint64_t count = 0;
  uint64_t totalSize = 0;
};
Result<UnknownUnpackedBlobs> countOfUnpackedBlobsWithNullColumnsWithTotalSize(Connection& db);
Result<> markUnreferencedUnpackedBlobsAsUnknown(Connection& db);
Result<> markUnreferencedPackFilesAsUnknown(Connection& db);
// A record that came later may have explained unknown pack files. To be called before its objects lose their rows.
Result<> markExplainedPackFilesAsKnown(Connection& db);
// Paths of the unknown objects, for examining them by hand.
Result<std::vector<std::string>> selectUnpackedBlobsWithNullColumns(Connection& db);
Result<std::vector<std::string>> selectPackFilesWithNullColumns(Connection& db);
// Deletes only blobs of which neither encryption nor compression is known.
Result<> deleteUnpackedBlobsWithNullColumns(Connection& db);

// Objects that no record needs, or only a missing one, may be gone from storage. Makes them invalid, so that no new
// record comes to need them.
Result<> setInvalidWhatNoStoredRecordNeeds(Connection& db);

}  // namespace kiv
