#pragma once

#include <optional>
#include <string>
#include <unordered_map>

#include "backupset/read/DBLStats.h"
#include "core/sqlite/Database.h"

namespace kiv {

// Row ids that one load asks for again and again. Belongs to the loader's thread.
class RowIds final {
 public:
  explicit RowIds(DBLStats& stats) : stats_(stats) {}

  // To be called at the start of each transaction. Forgets all ids when another connection has changed the index.
  void beginTransaction(Connection& db);
  // To be called after a transaction that was rolled back.
  void forget();

  // Fails with -2 when the index has no such pack file.
  Result<int64_t> dbIdForPackFileWithRelativePath(Connection& db, const std::string& relativePath);
  Result<int64_t> selectOrInsertDbIdForName(Connection& db, const std::string& name);

 private:
  using Ids = std::unordered_map<std::string, int64_t>;

  DBLStats& stats_;
  Ids packFiles_, names_;
  std::optional<int64_t> dataVersion_;
};

}  // namespace kiv
