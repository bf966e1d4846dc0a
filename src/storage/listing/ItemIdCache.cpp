#include "storage/listing/ItemIdCache.h"

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/listing/CacheDatabase.h"

namespace kiv {

namespace {

const CacheSchema kSchema = {
    .fileName = "itemIdCache.db",
    .version = 7,
    .tables = {"items", "loaded_directories"},
    .statements = {
        "CREATE TABLE items (path TEXT NOT NULL PRIMARY KEY, directory TEXT NOT NULL, item_id TEXT NOT NULL, "
        "is_directory INTEGER NOT NULL, file_size INTEGER, file_last_modified DATETIME, checksum TEXT, "
        "made DATETIME)",  // when this program made the item, if it did
        "CREATE INDEX items_directory ON items(directory)", "CREATE INDEX items_made ON items(made)",
        "CREATE TABLE loaded_directories (path TEXT NOT NULL PRIMARY KEY, until DATETIME, "
        "opened INTEGER NOT NULL DEFAULT 0)"}};  // earlier versions write rows without it

std::string directoryOf(const std::string& path) {
  return stringByDeletingLastPathComponent(path);
}

Result<> put(Connection& db, const Item& item, const std::string& path, std::optional<Date> made) {
  TRY(db.execute("INSERT INTO items (path, directory, item_id, is_directory, file_size, file_last_modified, checksum, "
                 "made) VALUES (?, ?, ?, ?, ?, ?, ?, ?) "
                 "ON CONFLICT (path) DO UPDATE SET item_id = excluded.item_id, is_directory = excluded.is_directory, "
                 "file_size = excluded.file_size, file_last_modified = excluded.file_last_modified, "
                 "checksum = excluded.checksum, made = coalesce(excluded.made, made)",
                 path, directoryOf(path), item.itemId, item.isDirectory, item.fileSize, item.fileLastModified,
                 item.checksum, made));
  return {};
}

constexpr std::string_view kItems =
    "SELECT path, item_id, is_directory, file_size, file_last_modified, checksum FROM items ";

Item itemOf(const Statement& row) {
  return {.name = lastPathComponent(row.textView(0)),
          .itemId = row.text(1),
          .isDirectory = row.integer(2) != 0,
          .fileSize = row.unsignedInteger(3),
          .fileLastModified = row.date(4),
          .checksum = row.optionalText(5)};
}

Result<ItemsByName> itemsIn(Connection& db, const std::string& directory) {
  ItemsByName items;
  for (Item& item : TRY(allRows(db.query(fmt::format("{}WHERE directory = ?", kItems), directory), itemOf)))
    items[item.name] = std::move(item);
  return items;
}

Result<bool> isLoaded(Connection& db, const std::string& directory, OpeningTime opened) {
  auto row =
      TRY(db.query("SELECT 1 FROM loaded_directories WHERE path = ? AND opened >= ? AND (until IS NULL OR until > ?)",
                   directory, opened.time_since_epoch().count(), now()));
  return row.next();
}

}  // namespace

Result<std::unique_ptr<ItemIdCache>> ItemIdCache::open(int64_t storageLocationDbId) {
  auto database = TRY(openCacheDatabase(storageLocationDbId, kSchema));
  // An earlier process may have been killed before it noted what it had made.
  TRY(database->inDatabase([](Connection& db) { return db.execute("DELETE FROM loaded_directories"); }));
  return std::unique_ptr<ItemIdCache>(new ItemIdCache(std::move(database)));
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

Result<std::optional<ItemsByName>> ItemIdCache::itemsByNameInDirectory(const std::string& path, OpeningTime opened) {
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<ItemsByName>> {
    if (!TRY(isLoaded(db, path, opened))) return std::nullopt;
    return itemsIn(db, path);
  });
}

Result<std::optional<ItemIdCache::ItemId>> ItemIdCache::itemIdForPath(const std::string& path, OpeningTime opened) {
  return database_->inDatabase([&](Connection& db) -> Result<std::optional<ItemId>> {
    if (!TRY(isLoaded(db, directoryOf(path), opened))) return std::nullopt;
    auto row = TRY(db.query("SELECT item_id, is_directory FROM items WHERE path = ?", path));
    if (!TRY(row.next())) return fail(errorDomain, code::kNotFound, fmt::format("Item {} not found", path));
    return ItemId{row.text(0), row.integer(1) != 0};
  });
}

Result<std::vector<Item>> ItemIdCache::newItemsInDirectory(const std::string& path) {
  return database_->inDatabase([&](Connection& db) -> Result<std::vector<Item>> {
    std::set<std::string> paths;
    const std::string above = slashed(path);
    auto row = TRY(db.query("SELECT path FROM items WHERE made BETWEEN ? AND ?", now() - kMostLateness,
                            now() + kMostLateness));  // the clock may have been set back
    while (TRY(row.next()))
      if (const auto made = row.textView(0); made.starts_with(above))
        paths.emplace(made.substr(0, made.find('/', above.size())));
    std::vector<Item> items;
    for (const auto& each : paths)
      for (Item& item : TRY(allRows(db.query(fmt::format("{}WHERE path = ?", kItems), each), itemOf)))
        items.push_back(std::move(item));
    return items;
  });
}

// --- Listings ---

Result<> ItemIdCache::willListDirectory(const std::string& path) {
  return database_->inDatabase([&](Connection&) -> Result<> {
    beingListed_[path] = {};
    return {};
  });
}

Result<ItemsByName> ItemIdCache::setItemsByName(const Listing& listing, const std::string& directoryPath,
                                                OpeningTime opened) {
  return database_->inTransaction([&](Connection& db) -> Result<ItemsByName> {
    const auto noted = beingListed_.extract(directoryPath);
    const BeingListed since = noted ? noted.mapped() : BeingListed();
    std::erase_if(removedIds_,
                  [](const auto& each) { return each.second + kMostLateness < std::chrono::steady_clock::now(); });

    const ItemsByName known = TRY(itemsIn(db, directoryPath));
    for (const auto& [name, item] : known)
      if (!listing.items.contains(name) && !since.changedNames.contains(name))
        TRY(removeAtAndBelow(db, stringByAppendingPathComponent(directoryPath, name)));
    for (const auto& [name, item] : listing.items) {
      const std::string path = stringByAppendingPathComponent(directoryPath, name);
      if (since.changedNames.contains(name) || removedIds_.contains(item.itemId)) continue;
      const auto before = known.find(name);
      if (std::ranges::find(listing.merged, name) != listing.merged.end())  // the directory has items of others now
        TRY(forgetListings(db, path));
      else if (before == known.end() || before->second.itemId != item.itemId)
        TRY(removeAtAndBelow(db, path));
      TRY(put(db, item, path, {}));
    }
    if (!since.isForgotten)
      TRY(db.execute("INSERT OR REPLACE INTO loaded_directories (path, opened, until) VALUES (?, ?, ?)", directoryPath,
                     opened.time_since_epoch().count(),
                     listing.isFinal ? std::nullopt : std::optional(now() + kMostLateness)));
    LOG_DEBUG("cached {} item(s) for {}", listing.items.size(), directoryPath);
    return itemsIn(db, directoryPath);
  });
}

Result<> ItemIdCache::forgetListings(Connection& db, const std::string& path) {
  for (auto& [directory, listing] : beingListed_)
    if (isAtOrBelow(directory, path)) listing.isForgotten = true;
  return deletePathsAtAndBelow(db, "loaded_directories", path);
}

Result<> ItemIdCache::forgetListing(const std::string& path) {
  return database_->inDatabase([&](Connection& db) -> Result<> {
    if (const auto listed = beingListed_.find(path); listed != beingListed_.end()) listed->second.isForgotten = true;
    TRY(db.execute("DELETE FROM loaded_directories WHERE path = ?", path));
    return {};
  });
}

Result<> ItemIdCache::forgetListings(const std::string& path) {
  return database_->inDatabase([&](Connection& db) { return forgetListings(db, path); });
}

// --- Changes ---

void ItemIdCache::noteChange(const std::string& path) {
  const auto listed = beingListed_.find(directoryOf(path));
  if (listed != beingListed_.end()) listed->second.changedNames.insert(lastPathComponent(path));
}

Result<> ItemIdCache::removeAtAndBelow(Connection& db, const std::string& path) {
  TRY(forgetListings(db, path));
  return deletePathsAtAndBelow(db, "items", path);
}

Result<std::string> ItemIdCache::insertItem(Item item, const std::string& path) {
  if (item.itemId.empty()) return fail(errorDomain, -1, "insertItem: missing itemId");
  return database_->inTransaction([&](Connection& db) -> Result<std::string> {
    noteChange(path);
    if (auto row = TRY(db.query("SELECT item_id FROM items WHERE path = ?", path)); TRY(row.next()))
      item.itemId = row.text(0);
    TRY(put(db, item, path, now()));
    return item.itemId;
  });
}

Result<> ItemIdCache::replaceItem(const Item& item, const std::string& path) {
  return database_->inDatabase([&](Connection& db) {
    noteChange(path);
    return put(db, item, path, now());
  });
}

Result<> ItemIdCache::removeItem(const std::string& path, const std::string& itemId) {
  return database_->inTransaction([&](Connection& db) {
    noteChange(path);
    removedIds_[itemId] = std::chrono::steady_clock::now();
    return removeAtAndBelow(db, path);
  });
}

Result<> ItemIdCache::destroySelf() {
  return database_->inTransaction([&](Connection& db) { return removeAtAndBelow(db, "/"); });
}

}  // namespace kiv
