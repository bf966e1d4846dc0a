#pragma once

#include "kivagent/run/PreparedRun.h"

// What a run does for its backup set besides backing up. On the run's thread, while no worker runs. Failures are errors
// of the run.
namespace kiv {

// Before the backup: removes what the plan doesn't keep if the storage location is nearly full.
void makeRoom(Run& run, PreparedRun& prepared);

// After the backup, if the plan has objectLockDays.
void extendObjectLocks(Run& run, const PreparedRun& prepared);

// At the end, or as the whole work of a run that doesn't back up: applies the retention rules and the budget, unless
// the run only cleans up, and removes what nobody needs any more. If RunErrors has an obstacle, only folders without
// records are removed.
void thinAndCleanUp(Run& run, PreparedRun& prepared);

}  // namespace kiv
