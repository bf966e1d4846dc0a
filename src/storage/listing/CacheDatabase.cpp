#include "storage/listing/CacheDatabase.h"

#include <fmt/format.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/Text.h"
#include "core/io/Files.h"

namespace kiv {

namespace {

Result<> bringUpToDate(Connection& db, const CacheSchema& schema) {
  TRY(db.execute("CREATE TABLE IF NOT EXISTS index_schema (version INTEGER PRIMARY KEY)"));
  {
    auto row = TRY(db.query("SELECT version FROM index_schema"));
    if (TRY(row.next()) && row.integer(0) >= schema.version) return {};
  }
  for (const auto& table : schema.tables) TRY(db.execute("DROP TABLE IF EXISTS " + table));
  for (const auto& statement : schema.statements) TRY(db.execute(statement));
  TRY(db.execute("DELETE FROM index_schema"));
  TRY(db.execute("INSERT INTO index_schema (version) VALUES (?)", schema.version));
  return {};
}

std::string directoryOf(int64_t storageLocationDbId) {
  return fmt::format("{}/cache.noindex/storageLocations/{}", KivAgentConstants::shared().applicationSupportDir,
                     storageLocationDbId);
}

}  // namespace

Result<std::unique_ptr<Database>> openCacheDatabase(int64_t storageLocationDbId, const CacheSchema& schema) {
  const bool isSaved = storageLocationDbId != 0;
  const std::string path =
      isSaved ? fmt::format("{}/{}", directoryOf(storageLocationDbId), schema.fileName) : ":memory:";
  if (isSaved) TRY(ensureParentPathExists(path));
  return openOrBeginAnew(path, [&]() -> Result<std::unique_ptr<Database>> {
    auto database = TRY(Database::open(path, {.create = isSaved}));
    TRY(database->inTransaction([&](Connection& db) { return bringUpToDate(db, schema); }));
    return database;
  });
}

Result<> deletePathsAtAndBelow(Connection& db, std::string_view table, const std::string& path) {
  const std::string first = slashed(path);
  std::string end = first;  // "0" follows "/" in ASCII
  end.back() = '0';
  TRY(db.execute(fmt::format("DELETE FROM {} WHERE path = ? OR (path >= ? AND path < ?)", table), path, first, end));
  return {};
}

Result<> removeCacheDatabases(int64_t storageLocationDbId) {
  const std::string directory = directoryOf(storageLocationDbId);
  std::error_code error;
  std::filesystem::remove_all(directory, error);
  if (error) return fail(posixError(error.value(), "failed to remove " + directory));
  return {};
}

}  // namespace kiv
