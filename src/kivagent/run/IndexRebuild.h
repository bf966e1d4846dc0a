#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Sees to it that the run's index holds all of the backup set before anything is written. One that is new, damaged or
// was thrown away is built anew from the storage location, and the plan's lasts tell why and how that went.
Result<> loadIndex(Run& run, PreparedRun& prepared, bool fileExisted);

// For validating runs, before anything of the set is read: forgets all that this computer keeps of it.
Result<> clearSetCache(Run& run);

// To prove that the index can be had again: builds it anew at the end of a run, if the environment says so.
Result<> reloadIndexForCheck(Run& run, PreparedRun& prepared);

}  // namespace kiv
