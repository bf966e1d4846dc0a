#pragma once

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Finds the folders of the plan, and opens them for the run with their latest records. What is wrong with a single one
// is an error of the run, and the folder is left out.
Result<> openFolders(Run& run, PreparedRun& prepared);

}  // namespace kiv
