#pragma once

#include <optional>
#include <set>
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
  // The same for a pack file that a record names. It is entered if it is in a directory that can't be listed because
  // the disk is damaged there: most files may still be readable, and a run asks for each before it is used again.
  Result<int64_t> dbIdForNamedPackFileWithRelativePath(Connection& db, const std::string& relativePath);
  void addDamagedDirectory(const std::string& path) { damagedDirectories_.insert(path); }
  bool isInDamagedDirectory(const std::string& relativePath) const;
  Result<int64_t> selectOrInsertDbIdForName(Connection& db, const std::string& name);

 private:
  using Ids = std::unordered_map<std::string, int64_t>;

  DBLStats& stats_;
  Ids packFiles_, names_;
  std::set<std::string> damagedDirectories_;
  std::optional<int64_t> dataVersion_;
};

}  // namespace kiv
