#pragma once

#include <set>
#include <string>

#include "kivagent/run/PreparedRun.h"

// A backup set has one agent that writes it. When a computer is cloned, both go on with the same plan, and each would
// thin away and clean up what the other has stored.
namespace kiv {

// The mark that this agent puts into each record. It stays the same when the computer is renamed or the agent is set
// back to an older day, and differs on another computer or in another directory.
std::string ownAgentMark();

// To be called after the index was loaded. Reports an error if another agent has written records since the plan's last
// session here, and sets prepared.othersWrite, also in all backups of the week after that. `known` are the records
// that were in the index before; `wasComplete` tells whether the index had all records then.
Result<> lookForOtherAgents(Run& run, PreparedRun& prepared, const std::set<std::string>& known, bool wasComplete);

}  // namespace kiv
