#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Backs up the folders of a run, each with a record of its own at the end. On the run's thread. Returns false when the
// run can't go on: it was stopped, a checkpoint could not be stored, or the storage location is full.
bool backUp(Run& run, PreparedRun& prepared);

}  // namespace kiv
