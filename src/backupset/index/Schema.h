#pragma once

#include <string_view>

#include "core/sqlite/Database.h"

namespace kiv {

inline constexpr std::string_view kBackupSetDBErrorDomain = "BackupSetDBErrorDomain";  // -2: there is no such row

inline constexpr int64_t kCurrentSchemaVersion = 23;

// Brings a file of any age, also an empty one, to the current tables, which Schema.cpp lists. Each step and its version
// number are one transaction, so that an interrupted upgrade goes on where it stopped. A current file is only read.
Result<> upgradeSchema(Database& database, std::string_view storageLocationProviderType);

// 0 for an empty file.
Result<int64_t> schemaVersion(Connection& db);

// Says that the index holds all of the set.
Result<> setInitialized(Connection& db);

// Leaves an index that has to be built anew, and still has the paths of its records. They count as missing and
// unreadable until the load finds them. Belongs in a transaction.
Result<> forgetObjects(Connection& db);

}  // namespace kiv
