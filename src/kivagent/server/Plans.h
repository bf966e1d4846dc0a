#pragma once

#include "kivagent/server/KivServer.h"

// What clients ask of plans and their runs. Any thread but the main queue.
namespace kiv {

// A new or changed plan as a client sends it, with "encryptionPassword" for a new encrypted one, whose key set is
// written at once. Answers the saved plan.
Result<BackupPlan> saveBackupPlan(KivServer& server, const Json& document);
// What is stored stays; the plan's local state goes.
Result<> deleteBackupPlan(KivServer& server, int64_t planDbId);

// These return when the request is queued. What becomes of it shows in the activities.
Result<> startBackupPlan(KivServer& server, int64_t planDbId, RunRequest::Mode mode);
Result<> stopBackupPlan(KivServer& server, int64_t planDbId);

Result<Bytes> activityLog(KivServer& server, const std::string& activityUUID);
// With a plan's e-mail settings, which need not be saved yet. The request has them as "emailReportJSON", or is them.
Result<> sendTestEmail(KivServer& server, const Json& request);

Result<> setEncryptionPassword(KivServer& server, int64_t planDbId, const std::string& newPassword);
Result<> clearCache(KivServer& server, int64_t planDbId);
Result<> createTestBackupRecords(KivServer& server, int64_t planDbId);  // to try out retention and lists

// --- For the files beside this one ---

// Gives each folder of a plan that comes from outside its UUID, after which directories are named.
Result<> takeFolderUUIDs(BackupPlan& plan);
// Makes one of macOS one of this computer: the directories that macOS excludes by default, such as "/home" and "/var",
// are where others keep their files.
void adaptMacFolder(BackupFolderPlan& folder);
void tellClients(KivServer& server, const BackupPlan& plan);  // that it has changed
Result<StorageLocationFS> openForWriting(KivServer& server, const BackupPlan& plan);
// For work that a client waits for: another job may have the set for hours, so this soon gives up.
Result<std::unique_ptr<BackupSetLocks::Lease>> waitForBackupSet(KivServer& server, int64_t storageLocationDbId,
                                                                const std::string& backupSetUUID,
                                                                std::chrono::seconds limit = std::chrono::seconds(30));

}  // namespace kiv
