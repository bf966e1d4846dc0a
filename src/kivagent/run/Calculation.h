#pragma once

#include <thread>

#include "kivagent/run/PreparedRun.h"

namespace kiv {

// Counts ahead of the workers what they will go through, so that the user sees how far the run is. Reports no errors,
// since the workers will meet the same ones. To be called before they start; the thread may be stopped at any time.
std::jthread startCalculation(Run& run, const PreparedRun& prepared);

}  // namespace kiv
