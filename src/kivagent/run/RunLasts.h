#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run notes in the lasts of its plan. That they can't be saved is in the agent's log, and nothing else.
namespace kiv {

// Once a month, a session also validates what is stored, where that costs nothing but time: this may make it one.
void saveSessionStart(Run& run, Date date);
void saveSessionEnd(Run& run, Date date);

// When all folders were last backed up, and how much there is in them.
void saveLastCompleteBackupStats(Run& run, const PreparedRun& prepared);

// "keepAll", "skippedBackupErrors", "applied" or "failed", which has an error.
void saveRetentionOutcome(Run& run, std::string_view outcome, const Error* error = nullptr);

}  // namespace kiv
