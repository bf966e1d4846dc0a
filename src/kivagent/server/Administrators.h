#pragma once

#include <sys/types.h>

#include <string>

namespace kiv {

// The group that may read what root keeps from other users: its own, where the machine has no such group.
gid_t administratorsGroup();

// Takes a directory away from everybody but root and administrators. A failure is only logged.
void restrictLogsDirToAdmins(const std::string& path);

}  // namespace kiv
