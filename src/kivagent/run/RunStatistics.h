#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run hands to the maker's services, where they have to do with it. One that can't be reached is only a line in
// the activity log.
namespace kiv {

// Tells how much the backup set holds now: for a premium storage location, and for a centrally managed computer.
void uploadStats(Run& run, const PreparedRun& prepared);

// The management reads the activity log in the backup set, also that of a run that failed early. The line about the
// outcome is only in the local one.
void saveActivityLogForManagement(Run& run, PreparedRun& prepared);

}  // namespace kiv
