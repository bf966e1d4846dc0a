#pragma once

#include "backupset/format/BlobLoc.h"
#include "backupset/format/Tree.h"
#include "kivagent/server/KivServer.h"

// What clients see of the backup sets of a storage location. Any thread but the main queue.
namespace kiv {

// The id of the active plan that writes the set, if there is one.
Result<std::optional<int64_t>> activePlanDbId(KivServer& server, int64_t storageLocationDbId,
                                              const std::string& backupSetUUID);

// A backup set opened to read: its location and its keys, if it has any.
struct OpenedBackupSet : OpenedLocation {
  std::optional<int64_t> planDbId;       // of the active plan that writes it
  std::unique_ptr<Decryptor> decryptor;  // null for a set that is not encrypted
};
// Another computer may write the set. Whoever looks for what is new in it gives the present time.
Result<OpenedBackupSet> openBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                      const std::optional<std::string>& encryptionPassword,
                                      OpeningTime openingTime = {});
// The error for a set without keys that should have some. Whoever can write to the location could have put a plain set
// in its place.
Error plainSetError();

// The top level of a set: its folders. For a set of version 6.0, its snapshots up to the limit; for a set of version 5,
// the settings of its buckets.
Result<Json> snapshotJSON(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                          const std::optional<std::string>& encryptionPassword, std::optional<int64_t> limit = {});
Result<Tree> treeWithBlobLoc(KivServer& server, const BlobLoc& blobLoc, int64_t storageLocationDbId,
                             const std::string& backupSetUUID, const std::optional<std::string>& encryptionPassword);

struct BackupRecordsRequest {
  int64_t storageLocationDbId;
  std::string backupSetUUID, backupFolderUUID;
  std::optional<std::string> encryptionPassword;
};
// {"backupRecords": newest first, "nextStartDate"}
Result<Json> backupRecordsJSON(KivServer& server, const BackupRecordsRequest& request, std::optional<Date> startDate,
                               std::optional<int64_t> limit);
// Returns the newest record when no path is given.
Result<Json> backupRecordJSON(KivServer& server, const BackupRecordsRequest& request,
                              const std::optional<std::string>& relativePath, bool includeErrors);

}  // namespace kiv
