#pragma once

#include <functional>

#include "kivagent/server/KivServer.h"

namespace kiv {

// Removes the system from this computer: stops all jobs, then deletes what belongs to it and nothing else. An agent
// that has lost its files or its place on the computer is asked to end; under KIV_ROOT no other program is. Any thread
// but the main queue.
Result<> uninstall(KivServer& server, bool deleteConfigFiles, const std::function<void()>& endAgent);

}  // namespace kiv
