/*
 * Keeps a temporary SQLite table from the names of Kiv 5 trees to nodes as JSON. open() starts a
 * new file for an activity, nodes are then inserted and looked up, and the destructor removes the
 * file. deleteEarlierFiles() removes the whole directory, so it must not run while a database is
 * in use.
 */
#include "kivagent/migration/Kiv5ImportDB.h"

#include <fmt/format.h>

#include <filesystem>

#include "core/base/KivAgentConstants.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"

namespace kiv {

static std::string directory() {
  return KivAgentConstants::shared().applicationSupportDir + "/cache.noindex/kiv5import";
}

// SQLite may leave -wal and -shm files beside a database, and they must not meet a new one of the
// same name. A file that doesn't exist is no error for remove().
static Result<> removeFiles(const std::string& path) {
  for (const char* ending : {"", "-wal", "-shm"}) {
    std::error_code error;
    std::filesystem::remove(path + ending, error);
    if (error) return fail(posixError(error.value(), "failed to delete " + path + ending));
  }
  return {};
}

Result<std::unique_ptr<Kiv5ImportDB>> Kiv5ImportDB::open(const std::string& activityUUID) {
  const std::string path = fmt::format("{}/kiv5import{}.db", directory(), activityUUID);
  TRY(ensureParentPathExists(path));
  // CREATE TABLE below would fail on a file that already has the table.
  TRY(removeFiles(path));
  auto database = TRY(Database::open(path));
  // Owned before the table is made: if that fails, the destructor closes the database and deletes
  // its files.
  std::unique_ptr<Kiv5ImportDB> opened(new Kiv5ImportDB(std::move(database)));
  TRY(opened->database_->inTransaction([](Connection& db) -> Result<> {
    TRY(db.execute(
        "CREATE TABLE nodes (id INTEGER PRIMARY KEY AUTOINCREMENT, sha1 TEXT NOT NULL UNIQUE, node_json TEXT NOT "
        "NULL)"));
    return {};
  }));
  return opened;
}

void Kiv5ImportDB::deleteEarlierFiles() {
  std::error_code error;
  std::filesystem::remove_all(directory(), error);
  if (error) LOG_WARN("failed to delete {}: {}", directory(), error.message());
}

Kiv5ImportDB::~Kiv5ImportDB() {
  // The path is copied first, because reset() destroys the database; the files go after that.
  const std::string path = database_->path();
  database_.reset();
  if (const auto removed = removeFiles(path); !removed) LOG_WARN("{}", removed.error());  // only takes space
}

Result<std::optional<Node>> Kiv5ImportDB::nodeForKiv5TreeBlobKey(const BlobKey& key) {
  const auto text = TRY(database_->inDatabase([&](Connection& db) -> Result<std::optional<std::string>> {
    auto row = TRY(db.query("SELECT node_json FROM nodes WHERE sha1 = ?", key.sha1));
    if (!TRY(row.next())) return std::nullopt;
    return row.text(0);
  }));
  // No row means that the tree was not converted yet; text that can't be parsed is an error.
  if (!text) return std::nullopt;
  const Json json = TRY(json::parse(*text));
  return Node::fromJSON(json);
}

Result<> Kiv5ImportDB::insertNode(const Node& node, const BlobKey& key) {
  return database_->inDatabase([&](Connection& db) -> Result<> {
    TRY(db.execute("INSERT INTO nodes (sha1, node_json) VALUES (?, ?)", key.sha1, json::write(node.toJSON())));
    return {};
  });
}

}  // namespace kiv
