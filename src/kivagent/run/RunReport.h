#pragma once

#include "kivagent/run/Run.h"

namespace kiv {

// Sends the e-mail that the plan wants after a run: after each, or after one with errors. `activity` tells the outcome.
void sendReport(Run& run, const Activity& activity, Date startDate, Date endDate, bool hadErrors);

}  // namespace kiv
