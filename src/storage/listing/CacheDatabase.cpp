#include "storage/listing/CacheDatabase.h"

#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/ZoLog.h"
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

Result<std::unique_ptr<Database>> openDatabase(const std::string& path, const CacheSchema& schema) {
  auto database = TRY(Database::open(path));
  TRY(database->inTransaction([&](Connection& db) { return bringUpToDate(db, schema); }));
  return database;
}

std::string directoryOf(int64_t storageLocationDbId) {
  return fmt::format("{}/cache.noindex/storageLocations/{}", KivAgentConstants::shared().applicationSupportDir,
                     storageLocationDbId);
}

}  // namespace

Result<std::unique_ptr<Database>> openCacheDatabase(int64_t storageLocationDbId, const CacheSchema& schema) {
  const std::string path = fmt::format("{}/{}", directoryOf(storageLocationDbId), schema.fileName);
  TRY(ensureParentPathExists(path));
  auto database = openDatabase(path, schema);
  if (database || !(database.error().isErrorWithDomain(kSQLiteErrorDomain, SQLITE_CORRUPT) ||
                    database.error().isErrorWithDomain(kSQLiteErrorDomain, SQLITE_NOTADB)))
    return database;
  LOG_ERROR("{} is damaged; beginning a new one: {}", path, database.error());
  for (const char* suffix : {"", "-shm", "-wal"}) ::unlink((path + suffix).c_str());
  return openDatabase(path, schema);
}

Result<> removeCacheDatabases(int64_t storageLocationDbId) {
  const std::string directory = directoryOf(storageLocationDbId);
  std::error_code error;
  std::filesystem::remove_all(directory, error);
  if (error) return fail(posixError(error.value(), "failed to remove " + directory));
  return {};
}

}  // namespace kiv
