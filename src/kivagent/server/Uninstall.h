#pragma once

#include <functional>

#include "kivagent/server/KivServer.h"

namespace kiv {

// Removes the system from this computer: stops all jobs, then deletes what belongs to it and nothing else. The agent is
// asked to end when its settings are deleted, or its installed program. Under KIV_ROOT no other program is ended. Any
// thread but the main queue.
Result<> uninstall(KivServer& server, bool deleteConfigFiles, const std::function<void()>& endAgent);

}  // namespace kiv
