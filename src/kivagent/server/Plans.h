#pragma once

#include "kivagent/server/KivServer.h"

// What clients ask of plans and their runs. Any thread but the main queue.
namespace kiv {

// Saves a new or changed plan as a client sends it. A new encrypted plan needs "encryptionPassword", and its key set is
// written at once. Returns the saved plan.
Result<BackupPlan> saveBackupPlan(KivServer& server, const Json& document);
// Deletes the plan and its local state. Its backups stay.
Result<> deleteBackupPlan(KivServer& server, int64_t planDbId);

// These don't wait for the run. What becomes of it shows in the activities.
Result<> startBackupPlan(KivServer& server, int64_t planDbId, RunRequest::Mode mode);
Result<> stopBackupPlan(KivServer& server, int64_t planDbId);

Result<Bytes> activityLog(KivServer& server, const std::string& activityUUID);
// Uses a plan's e-mail settings, which need not be saved yet: the request itself, or its "emailReportJSON".
Result<> sendTestEmail(KivServer& server, const Json& request);

Result<> setEncryptionPassword(KivServer& server, int64_t planDbId, const std::string& newPassword);
Result<> clearCache(KivServer& server, int64_t planDbId);
// No run waits any more for what is missing or damaged now.
Result<> giveUpLostFiles(KivServer& server, int64_t planDbId);
Result<> createTestBackupRecords(KivServer& server, int64_t planDbId);  // to try out retention and lists

// --- For the files beside this one ---

// Gives each folder its UUID, in a plan that comes from outside. Since directories are named by these UUIDs, this
// checks them.
Result<> takeFolderUUIDs(BackupPlan& plan);
// Turns a folder of a macOS plan into one of this computer. macOS excludes directories such as "/home" and "/var" by
// default, in which other systems keep their users' files.
void adaptMacFolder(BackupFolderPlan& folder);
void tellClients(KivServer& server, const BackupPlan& plan);  // that it has changed
Result<StorageLocationFS> openForWriting(KivServer& server, const BackupPlan& plan);
// For work that a client waits for: another job may have the set for hours, so this soon gives up.
Result<std::unique_ptr<BackupSetLocks::Lease>> waitForBackupSet(KivServer& server, int64_t storageLocationDbId,
                                                                const std::string& backupSetUUID,
                                                                std::chrono::seconds limit = std::chrono::seconds(30));

}  // namespace kiv
