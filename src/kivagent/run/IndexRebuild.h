#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Makes sure that the run's index holds all of the backup set before anything is written. An index that is new, damaged
// or was thrown away is built anew from the storage location. The plan's lasts tell why, and how that went.
Result<> loadIndex(Run& run, PreparedRun& prepared, bool fileExisted);

// For validating runs, before anything of the set is read: forgets all that this computer keeps of it.
Result<> clearSetCache(Run& run);

// Builds the index anew at the end of a run, to prove that this is possible, if CHECK_BACKUP_SET_DB is set.
Result<> reloadIndexForCheck(Run& run, PreparedRun& prepared);

}  // namespace kiv
