#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/sqlite/Database.h"

namespace kiv {

// A database of things that can be had again from a storage location.
struct CacheSchema {
  std::string fileName;  // in the location's cache directory
  int64_t version;
  std::vector<std::string> tables;
  std::vector<std::string> statements;  // make the tables
};

// Opens it, or begins a new one when it is damaged or of an earlier version. A location that isn't saved yet has the id
// 0, and each time a new one in memory.
Result<std::unique_ptr<Database>> openCacheDatabase(int64_t storageLocationDbId, const CacheSchema& schema);

// Rows of a table with a column "path", by the path of a directory.
Result<> deletePathsAtAndBelow(Connection& db, std::string_view table, const std::string& path);

// Whoever has them open goes on with what they held, and a new one begins empty.
Result<> removeCacheDatabases(int64_t storageLocationDbId);

}  // namespace kiv
