#pragma once

#include <string_view>

#include "backupset/read/DBLStats.h"
#include "core/sqlite/Database.h"

namespace kiv {

// Names of children and directories of stored objects are kept once and referred to by row id. These functions add new
// ones, and belong in a transaction.
Result<int64_t> selectOrInsertDbIdForName(Connection& db, std::string_view name, DBLStats* stats = nullptr);
Result<int64_t> selectOrInsertDbIdForRelativeDirWithPath(Connection& db, std::string_view path,
                                                         DBLStats* stats = nullptr);

// For rows that begin with a directory's path and a file name.
std::string pathOf(const Statement& row);
Result<std::vector<std::string>> paths(Result<Statement> query);

}  // namespace kiv
