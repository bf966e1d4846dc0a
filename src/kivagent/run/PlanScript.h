#pragma once

#include <sys/types.h>

#include <functional>
#include <string>

#include "core/base/Result.h"

// The scripts that a plan runs before and after a backup. The agent is mostly root, and whoever can change a script
// that it runs is root too: so a script runs with the rights of its owner, and only where nobody else can change it.
namespace kiv {

struct PlanScript {
  std::string path;  // without symbolic links
  uid_t ownerUID = 0;
};

// The script that a plan names by this path, or an error that says why it must not run.
Result<PlanScript> validatedScript(const std::string& path);

// Checks the script, runs it without arguments, and waits for its end however long it takes. Its output goes line by
// line to the activity log. An exit status other than 0 is an error with that code.
Result<> runScript(const std::string& path, const std::function<void(std::string_view line)>& writeLine);

}  // namespace kiv
