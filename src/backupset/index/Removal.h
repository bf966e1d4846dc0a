#pragma once

#include "backupset/index/BackupSetDB.h"

// After a rebuild: objects that are stored, but that no record explains. That is a standalone blob whose encryption or
// compression nobody told, and a pack file in which nothing is known to lie. These run inside a block of BackupSetDB,
// whose members remove what no record needs.
namespace kiv {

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
// Only those of which neither is known.
Result<> deleteUnpackedBlobsWithNullColumns(Connection& db);

// What no record needs, or only a missing one, may be gone. No new record may come to need it.
Result<> setInvalidWhatNoStoredRecordNeeds(Connection& db);

}  // namespace kiv
