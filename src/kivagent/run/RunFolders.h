#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Finds the folders of the plan, and opens them for the run with their latest records. A folder that can't be opened is
// an error of the run, and is left out.
Result<> openFolders(Run& run, PreparedRun& prepared);

}  // namespace kiv
