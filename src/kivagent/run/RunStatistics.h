#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run sends to the maker's services, where these are used. If one can't be reached, only the activity log tells.
namespace kiv {

// Tells how much the backup set holds now: for a premium storage location, and for a centrally managed computer.
void uploadStats(Run& run, const PreparedRun& prepared);

// Saves the activity log in the backup set, where the management reads it, also after a run that failed early. The line
// about the outcome is only in the local log.
void saveActivityLogForManagement(Run& run, PreparedRun& prepared);

}  // namespace kiv
