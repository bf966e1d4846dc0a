#pragma once

#include <string>

#include "backupset/index/BackupSetDB.h"

namespace kiv {

// For an error about space that can't be freed: names what is missing or damaged at the storage location, and the
// request that gives it up. Empty when nothing is lost.
Result<std::string> adviceOnLostFiles(BackupSetDB& index, int64_t planDbId);

}  // namespace kiv
