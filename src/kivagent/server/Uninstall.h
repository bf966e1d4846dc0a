#pragma once

#include "kivagent/server/KivServer.h"

namespace kiv {

// Removes the system from this computer: stops all jobs, then deletes what belongs to it and nothing else. Any thread
// but the main queue.
Result<> uninstall(KivServer& server, bool deleteConfigFiles);

}  // namespace kiv
