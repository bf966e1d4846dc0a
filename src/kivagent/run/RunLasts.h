#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run notes in the lasts of its plan. If these can't be saved, only the agent's log tells.
namespace kiv {

// A session is a run that backs up. Once its end is saved, the scheduled backup counts as done, also after errors or
// when the user has stopped the run. No end is saved if the run was broken off, for instance because its storage
// location, a disk or the network was away: the backup is still due.
void saveSessionStart(Run& run, Date date);
void saveSessionEnd(Run& run, Date date);
bool isDue(const Run& run);  // by the plan's schedule

// Once a month, a session that has reached its storage location also validates what is stored, where that costs nothing
// but time. A validation that was broken off is due again, but only after a session that came to its end: one that
// takes longer than the computer is ever on must not keep backups from being completed.
void chooseValidation(Run& run, Date date);
void saveValidation(Run& run);  // when everything has been read

// Saves how much the folders hold, and the oldest date of their last complete backups. Those with grave errors have no
// date here.
void saveLastCompleteBackupStats(Run& run, const PreparedRun& prepared);

// "keepAll", "skippedBackupErrors", "applied" or "failed", which has an error.
void saveRetentionOutcome(Run& run, std::string_view outcome, const Error* error = nullptr);

}  // namespace kiv
