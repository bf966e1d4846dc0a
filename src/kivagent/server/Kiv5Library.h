#pragma once

#include <string>

#include "core/base/Result.h"

namespace kiv {

// Copies the files that version 5 kept in a user's home directory to a place that only this process's own user can
// enter. The destination must not exist. The agent may be root, and the user can change the directory meanwhile: only
// regular files and directories are copied, since a link may lead to somebody else's files.
Result<> copyKiv5Library(const std::string& library, const std::string& destination);

}  // namespace kiv
