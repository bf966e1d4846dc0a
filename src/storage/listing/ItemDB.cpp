#include "storage/listing/ItemDB.h"

#include "core/base/Text.h"
#include "core/http/PatientLock.h"
#include "storage/listing/CacheDatabase.h"

namespace kiv {

namespace {

const CacheSchema kSchema = {
    .fileName = "item.db",
    .version = 3,
    .tables = {"items", "directories"},
    .statements = {"CREATE TABLE directories (id INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT NOT NULL, "
                   "opened INTEGER)",
                   "CREATE UNIQUE INDEX directories_path ON directories(path)",
                   "CREATE TABLE items (id INTEGER PRIMARY KEY AUTOINCREMENT, directory_id INTEGER NOT NULL, "
                   "item_id TEXT, name TEXT NOT NULL, is_directory INTEGER NOT NULL, file_size INTEGER, "
                   "file_last_modified DATETIME, created_date DATETIME, storage_class TEXT, checksum TEXT, "
                   "FOREIGN KEY (directory_id) REFERENCES directories(id))",
                   "CREATE UNIQUE INDEX items_path ON items(directory_id, name)"}};

Result<int64_t> idForDirectory(Connection& db, const std::string& path) {
  auto row = TRY(db.query("SELECT id FROM directories WHERE path = ?", path));
  if (!TRY(row.next())) return fail(ItemDB::errorDomain, code::kNotFound, path + " not found in ItemDB");
  return row.integer(0);
}

Result<> saveItem(Connection& db, const Item& item, int64_t directoryId) {
  const auto itemId = item.itemId.empty() ? std::nullopt : std::optional(item.itemId);
  TRY(db.execute("INSERT OR REPLACE INTO items (directory_id, item_id, name, is_directory, file_size, "
                 "file_last_modified, created_date, storage_class, checksum) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
                 directoryId, itemId, item.name, item.isDirectory, item.fileSize, item.fileLastModified,
                 item.createdDate, item.storageClass, item.checksum));
  return {};
}

Result<int64_t> insertDirectory(Connection& db, const std::string& path) {
  if (path != "/") {
    const int64_t parentId = TRY(idForDirectory(db, stringByDeletingLastPathComponent(path)));
    TRY(saveItem(db, {.name = lastPathComponent(path), .isDirectory = true}, parentId));
  }
  TRY(db.execute("INSERT INTO directories (path) VALUES (?)", path));
  return db.lastInsertRowId();
}

}  // namespace

Result<std::unique_ptr<ItemDB>> ItemDB::open(int64_t storageLocationDbId) {
  std::unique_ptr<ItemDB> cache(new ItemDB(TRY(openCacheDatabase(storageLocationDbId, kSchema))));
  TRY(cache->removeAllRows());
  return cache;
}

Result<ItemsByName> ItemDB::itemsByNameInDirectory(const std::string& path, OpeningTime opened) {
  return database_->inTransaction([&](Connection& db) -> Result<ItemsByName> {
    auto directory = TRY(
        db.query("SELECT id FROM directories WHERE path = ? AND opened >= ?", path, opened.time_since_epoch().count()));
    if (!TRY(directory.next())) return fail(errorDomain, kNotLoaded, "cache not loaded for " + path);
    ItemsByName items;
    auto row =
        TRY(db.query("SELECT item_id, name, is_directory, file_size, file_last_modified, created_date, storage_class, "
                     "checksum FROM items WHERE directory_id = ?",
                     directory.integer(0)));
    while (TRY(row.next()))
      items[row.text(1)] = {.name = row.text(1),
                            .itemId = row.text(0),
                            .isDirectory = row.integer(2) != 0,
                            .fileSize = row.unsignedInteger(3),
                            .fileLastModified = row.date(4),
                            .createdDate = row.date(5),
                            .storageClass = row.optionalText(6),
                            .checksum = row.optionalText(7)};
    return items;
  });
}

Result<> ItemDB::willListDirectory(const std::string& path) {
  return database_->inDatabase([&](Connection&) -> Result<> {
    listed_.insert(path);
    return {};
  });
}

Result<> ItemDB::setItemsByName(const ItemsByName& items, const std::string& directoryPath, OpeningTime opened) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    if (!listed_.erase(directoryPath))
      return fail(errorDomain, code::kNotFound, directoryPath + " has changed since it was listed");
    auto directoryId = idForDirectory(db, directoryPath);
    if (!directoryId && directoryId.error().isNotFound()) directoryId = insertDirectory(db, directoryPath);
    const int64_t id = TRY(directoryId);
    TRY(db.execute("UPDATE directories SET opened = ? WHERE id = ?", opened.time_since_epoch().count(), id));
    TRY(db.execute("DELETE FROM items WHERE directory_id = ?", id));
    for (const auto& [name, item] : items) TRY(saveItem(db, item, id));
    return {};
  });
}

Result<> ItemDB::setItem(const Item& item, const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    const std::string directory = stringByDeletingLastPathComponent(path);
    listed_.erase(directory);
    return saveItem(db, item, TRY(idForDirectory(db, directory)));
  });
}

Result<> ItemDB::removeItemIfDirectoryIsLoaded(const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    const std::string directory = stringByDeletingLastPathComponent(path);
    listed_.erase(directory);
    TRY(db.execute("DELETE FROM items WHERE directory_id = (SELECT id FROM directories WHERE path = ?) AND name = ?",
                   directory, lastPathComponent(path)));
    return {};
  });
}

Result<> ItemDB::removeListingsAbove(const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    for (std::string directory = path; directory.size() > 1;) {
      directory = stringByDeletingLastPathComponent(directory);
      listed_.erase(directory);
      TRY(db.execute("DELETE FROM items WHERE directory_id = (SELECT id FROM directories WHERE path = ?)", directory));
      TRY(db.execute("DELETE FROM directories WHERE path = ?", directory));
    }
    return {};
  });
}

Result<> ItemDB::removeListings(const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    listed_.clear();
    TRY(deletePathsAtAndBelow(db, "directories", path));
    TRY(db.execute("DELETE FROM items WHERE directory_id NOT IN (SELECT id FROM directories)"));
    return {};
  });
}

Result<> ItemDB::removeAllRows() {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    listed_.clear();
    TRY(db.execute("DELETE FROM items"));
    TRY(db.execute("DELETE FROM directories"));
    return {};
  });
}

Result<std::unique_lock<std::timed_mutex>> ItemDB::lockDirectory(const std::string& path, OpDelegate* opDelegate) {
  return lockPatiently(directoryLocks_[std::hash<std::string>()(path) % directoryLocks_.size()], opDelegate);
}

}  // namespace kiv
