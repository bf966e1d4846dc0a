#pragma once

#include <string>

#include "core/base/Result.h"

namespace kiv {

// Copies what version 5 kept in a user's home directory to where only this process's own user gets at it. Nothing is at
// the destination. The agent may be root, and the directory is in the user's hands meanwhile: only regular files and
// directories are taken, since a link may lead to what isn't the user's.
Result<> copyKiv5Library(const std::string& library, const std::string& destination);

}  // namespace kiv
