#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/sqlite/Database.h"

namespace kiv {

// Describes a database whose content can be fetched again from a storage location.
struct CacheSchema {
  std::string fileName;  // in the location's cache directory
  int64_t version;
  std::vector<std::string> tables;
  std::vector<std::string> statements;  // make the tables
};

// Opens the location's database, or begins a new one when it is damaged or of an earlier version. A location that isn't
// saved yet has the id 0, and gets a new database in memory each time.
Result<std::unique_ptr<Database>> openCacheDatabase(int64_t storageLocationDbId, const CacheSchema& schema);

// Deletes the rows of a directory and of all below it, in a table with a column "path".
Result<> deletePathsAtAndBelow(Connection& db, std::string_view table, const std::string& path);

// Caches that are open go on with their content. One that is opened afterwards begins empty.
Result<> removeCacheDatabases(int64_t storageLocationDbId);

}  // namespace kiv
