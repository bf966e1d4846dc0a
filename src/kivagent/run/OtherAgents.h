#pragma once

#include <set>
#include <string>

#include "kivagent/run/PreparedRun.h"

// A backup set has one agent that writes it. When a computer is cloned, both go on with the same plan, and each would
// thin away and clean up what the other has stored.
namespace kiv {

// In each record that this agent writes. It stays the same when the computer is renamed or the agent is set back to an
// older day, and differs on another computer or in another directory.
std::string ownAgentMark();

// After the index was loaded: notes an error and prepared.othersWrite when another agent has written records since the
// plan's last session here. The known ones were in the index before, which may not have had all of them.
Result<> lookForOtherAgents(Run& run, PreparedRun& prepared, const std::set<std::string>& known, bool wasComplete);

}  // namespace kiv
