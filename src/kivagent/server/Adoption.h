#pragma once

#include "kivagent/server/KivServer.h"

// Makes a plan of this agent for a backup set that somebody else has written: another computer, an earlier
// installation, or version 5 or 6.0. From then on the plan writes that set. Any thread but the main queue.
namespace kiv {

// A plan as its set describes it, and what it needs to open the set. Nothing is saved yet: a saved plan may start at
// any moment, and must be complete.
struct FoundPlan {
  BackupPlan plan;
  SecretBytes encryptionKey;  // empty for a set that is not encrypted, and for one of version 5
  std::string kiv5Password;   // for the plan's first run
  std::optional<std::string> smtpPassword;
};

// With `now`, a wrong password is code::kWrongPassword, and a set that is not encrypted must be given none.
// `inFirstRun` is for trying one password on all sets while nobody waits for the answer: for a set of version 5, the
// plan's first run checks it, and plain sets ignore it.
enum class PasswordCheck { now, inFirstRun };
Result<FoundPlan> findPlan(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                           const std::string& encryptionPassword, PasswordCheck check);
Result<BackupPlan> insertFoundPlan(KivServer& server, const FoundPlan& found);

Result<BackupPlan> adoptBackupSet(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                                  const std::string& encryptionPassword);

// Gives a set that was taken over from version 5 back to that version: removes everything that this version has added.
// Refused while a job or an active plan has the set.
Result<> revertBackupSetToKiv5(KivServer& server, int64_t storageLocationDbId, const std::string& backupSetUUID,
                               const std::optional<std::string>& encryptionPassword = {});

}  // namespace kiv
