#pragma once

#include <sys/types.h>

#include <string>

namespace kiv {

// The group that may read what root keeps from other users: root's own group, where the machine has none for it.
gid_t administratorsGroup();

// Takes a directory away from everybody but root and administrators. A failure is only logged.
void restrictLogsDirToAdmins(const std::string& path);

}  // namespace kiv
