#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// The work of a run once it is prepared: backs up its folders, and then puts the backup set in order. On the run's
// thread. Returns early when the run is stopped.
void backUp(Run& run, PreparedRun& prepared);

}  // namespace kiv
