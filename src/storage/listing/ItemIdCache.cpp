#include "storage/listing/ItemIdCache.h"

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/listing/CacheDatabase.h"

namespace kiv {

namespace {

const CacheSchema kSchema = {
    .fileName = "itemIdCache.db",
    .version = 5,
    .tables = {"items", "loaded_directories"},
    .statements = {
        "CREATE TABLE items (path TEXT NOT NULL PRIMARY KEY, item_id TEXT NOT NULL, parent_item_id TEXT NOT "
        "NULL, is_directory INTEGER NOT NULL, file_size INTEGER, file_last_modified DATETIME, checksum TEXT)",
        "CREATE INDEX items_parent_item_id ON items(parent_item_id)",
        "CREATE TABLE loaded_directories (path TEXT NOT NULL PRIMARY KEY)"}};

constexpr std::string_view kInsert =
    "INSERT INTO items (item_id, path, parent_item_id, is_directory, file_size, file_last_modified, checksum) "
    "VALUES (?, ?, ?, ?, ?, ?, ?) ";

Result<int64_t> insert(Connection& db, std::string_view onConflict, const Item& item, const std::string& parentItemId,
                       const std::string& path) {
  return db.execute(std::string(kInsert).append(onConflict), item.itemId, path, parentItemId, item.isDirectory,
                    item.fileSize, item.fileLastModified, item.checksum);
}

Result<> removeAtAndBelow(Connection& db, const std::string& path) {
  const std::string first = slashed(path);
  std::string end = first;  // "0" follows "/"
  end.back() = '0';
  for (const char* table : {"items", "loaded_directories"})
    TRY(db.execute(fmt::format("DELETE FROM {} WHERE path = ? OR (path >= ? AND path < ?)", table), path, first, end));
  return {};
}

Result<ItemsByName> childrenOf(Connection& db, const std::string& directoryItemId) {
  ItemsByName items;
  auto row = TRY(db.query("SELECT path, item_id, is_directory, file_size, file_last_modified, checksum FROM items "
                          "WHERE parent_item_id = ?",
                          directoryItemId));
  while (TRY(row.next())) {
    const std::string name = lastPathComponent(row.textView(0));
    items[name] = {.name = name,
                   .itemId = row.text(1),
                   .isDirectory = row.integer(2) != 0,
                   .fileSize = row.unsignedInteger(3),
                   .fileLastModified = row.date(4),
                   .checksum = row.optionalText(5)};
  }
  return items;
}

}  // namespace

Result<std::unique_ptr<ItemIdCache>> ItemIdCache::open(int64_t storageLocationDbId, std::string rootFolderId) {
  auto database = TRY(openCacheDatabase(storageLocationDbId, kSchema));
  TRY(database->inDatabase([](Connection& db) { return db.execute("DELETE FROM loaded_directories"); }));
  return std::unique_ptr<ItemIdCache>(new ItemIdCache(std::move(database), std::move(rootFolderId)));
}

Result<ItemIdCache::PathLock> ItemIdCache::lockPath(const std::string& path, OpDelegate* opDelegate) {
  std::unique_lock lock(mutex_);
  while (!lockedPaths_.insert(path).second) {
    unlocked_.wait_for(lock, std::chrono::milliseconds(500));
    lock.unlock();
    TRY(shouldContinue(opDelegate));
    lock.lock();
  }
  return PathLock(nullptr, [this, path](void*) {
    const std::lock_guard lock(mutex_);
    lockedPaths_.erase(path);
    unlocked_.notify_all();
  });
}

// --- Looking up ---

Result<ItemIdCache::ItemId> ItemIdCache::selectItemIdForPath(const std::string& path) {
  if (path == "/") return ItemId{rootFolderId_, true};
  return database_->inDatabase([&](Connection& db) -> Result<ItemId> {
    auto row = TRY(db.query("SELECT item_id, is_directory FROM items WHERE path = ?", path));
    if (!TRY(row.next())) return fail(errorDomain, -2, fmt::format("Item {} not found", path));
    return ItemId{row.text(0), row.integer(1) != 0};
  });
}

bool ItemIdCache::dirIsLoaded(const std::string& path) {
  const auto isLoaded = database_->inDatabase([&](Connection& db) -> Result<bool> {
    auto row = TRY(db.query("SELECT 1 FROM loaded_directories WHERE path = ?", path));
    return row.next();
  });
  return isLoaded.value_or(false);  // then it is listed again
}

Result<ItemsByName> ItemIdCache::itemsByNameInDirectory(const std::string& path) {
  const ItemId directory = TRY(selectItemIdForPath(path));
  if (!directory.isDirectory) return fail(errorDomain, -1, path + " is not a directory");
  return database_->inDatabase([&](Connection& db) { return childrenOf(db, directory.itemId); });
}

// --- Changing ---

void ItemIdCache::noteChange(const std::string& path) {
  const auto listed = changedNames_.find(stringByDeletingLastPathComponent(path));
  if (listed != changedNames_.end()) listed->second.insert(lastPathComponent(path));
}

Result<> ItemIdCache::willListDirectory(const std::string& path) {
  return database_->inDatabase([&](Connection&) -> Result<> {
    changedNames_[path].clear();
    return {};
  });
}

Result<> ItemIdCache::setItemsByName(const ItemsByName& items, const std::string& directoryItemId,
                                     const std::string& directoryPath) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    const auto noted = changedNames_.extract(directoryPath);
    const std::set<std::string> changed = noted ? noted.mapped() : std::set<std::string>();
    const ItemsByName known = TRY(childrenOf(db, directoryItemId));
    for (const auto& [name, item] : known)
      if (!items.contains(name) && !changed.contains(name))
        TRY(removeAtAndBelow(db, stringByAppendingPathComponent(directoryPath, name)));
    for (const auto& [name, item] : items) {
      if (changed.contains(name)) continue;
      const std::string path = stringByAppendingPathComponent(directoryPath, name);
      const auto before = known.find(name);
      if (before == known.end() || before->second.itemId != item.itemId) TRY(removeAtAndBelow(db, path));
      TRY(insert(db,
                 "ON CONFLICT (path) DO UPDATE SET is_directory = excluded.is_directory, "
                 "file_size = excluded.file_size, file_last_modified = excluded.file_last_modified, "
                 "checksum = excluded.checksum",
                 item, directoryItemId, path));
    }
    TRY(db.execute("INSERT OR IGNORE INTO loaded_directories (path) VALUES (?)", directoryPath));
    LOG_DEBUG("cached {} item(s) for {} ({})", items.size(), directoryPath, directoryItemId);
    return {};
  });
}

Result<std::string> ItemIdCache::insertItem(const Item& item, const std::string& parentItemId,
                                            const std::string& path) {
  if (item.itemId.empty()) return fail(errorDomain, -1, "insertItem: missing itemId");
  TRY(database_->inDatabase([&](Connection& db) {
    noteChange(path);
    return insert(db, "ON CONFLICT (path) DO NOTHING", item, parentItemId, path);
  }));
  const ItemId stored = TRY(selectItemIdForPath(path));
  return stored.itemId;
}

Result<> ItemIdCache::replaceItem(const Item& item, const std::string& parentItemId, const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    noteChange(path);
    TRY(db.execute("DELETE FROM items WHERE path = ?", path));
    TRY(insert(db, "", item, parentItemId, path));
    return {};
  });
}

Result<> ItemIdCache::removeFile(const std::string& path) {
  return database_->inDatabase([&](Connection& db) -> Result<> {
    noteChange(path);
    TRY(db.execute("DELETE FROM items WHERE path = ?", path));
    return {};
  });
}

Result<> ItemIdCache::removeDir(const std::string& path) {
  return database_->inTransaction([&](Connection& db) -> Result<> {
    noteChange(path);
    return removeAtAndBelow(db, path);
  });
}

Result<> ItemIdCache::markDirNotLoaded(const std::string& path) {
  TRY(database_->inDatabase(
      [&](Connection& db) { return db.execute("DELETE FROM loaded_directories WHERE path = ?", path); }));
  return {};
}

Result<> ItemIdCache::destroySelf() {
  return removeDir("/");
}

}  // namespace kiv
