#pragma once

#include "kivagent/server/KivServer.h"

// What clients do with the backup sets of a storage location. Any thread but the main queue.
namespace kiv {

Result<> deleteBackupRecord(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                            const std::string& backupFolderUUID, Date creationDate);

// Jobs: these return the activity to follow.
Result<Activity> deleteBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID);
Result<Activity> recoverDeletedBackupSet(KivServer& server, int64_t storageLocationDbId,
                                         const std::string& backupSetUUID);
Result<Activity> uploadBackupSet(KivServer& server, const std::string& localBackupSetPath, int64_t storageLocationDbId);
Result<Activity> downloadBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                   const std::string& destination);
Result<> thinBackupRecords(KivServer& server, int64_t planDbId, int64_t days);

// These take the documents of the requests. With a password the set must be encrypted, unless `isEncrypted` says
// otherwise.
Result<Activity> startRestoreJob(KivServer& server, const Json& params, std::optional<bool> isEncrypted = {});
Result<Activity> restoreFromSearchResult(KivServer& server, const Json& params);
Result<Activity> startKiv5RestoreJob(KivServer& server, const Json& params);  // of a set that no plan has taken over

}  // namespace kiv
