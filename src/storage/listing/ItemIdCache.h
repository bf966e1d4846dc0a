#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "core/sqlite/Database.h"
#include "storage/Item.h"

namespace kiv {

// Remembers the identifiers by which a provider knows files and directories, so that a path can be looked up without
// asking for the listing of each directory on the way. All of it can be had again from the provider.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread. The lock belongs to the
// users, who hold it around what must not change in between; nothing in here takes it.
class ItemIdCache final {
 public:
  static constexpr std::string_view errorDomain = "ItemIdCacheErrorDomain";

  struct ItemId {
    std::string itemId;
    bool isDirectory = false;
    bool operator==(const ItemId&) const = default;
  };
  // Asks the provider for the listing of a directory, and hands it to setItemsByName().
  using ListDirectory = std::function<Result<>(const std::string& directoryPath)>;

  // A location has the same root folder each time.
  static Result<std::unique_ptr<ItemIdCache>> open(int64_t storageLocationDbId, std::string rootFolderId);

  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }

  // What is not there is -2: the provider may have it.
  Result<ItemId> selectItemIdForPath(const std::string& path);
  // The same after listing the directory above it, and those above that were never listed.
  Result<ItemId> itemIdForPath(const std::string& path, const ListDirectory& listDirectory);
  // Lists a directory, and first those above it that were never listed.
  Result<> loadDir(const std::string& path, const ListDirectory& listDirectory);
  bool dirIsLoaded(const std::string& path);

  // Tells something only of a directory that is loaded.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path);
  // Replaces the listing and marks the directory as loaded. What was known below a directory that is gone, or is
  // another one now, goes too.
  Result<> setItemsByName(const ItemsByName& items, const std::string& directoryItemId,
                          const std::string& directoryPath);
  // Adds what was made at the provider. Answers the identifier that the path has now: the old one if it had any.
  Result<std::string> insertItem(const Item& item, const std::string& parentItemId, const std::string& path);
  Result<> updateItemId(const std::string& itemId, const std::string& path);
  Result<> removeFile(const std::string& path);
  Result<> removeDir(const std::string& path);  // with everything below it
  Result<> markDirNotLoaded(const std::string& path);
  Result<> destroySelf();  // and begin empty

 private:
  ItemIdCache(std::unique_ptr<Database> database, std::string rootFolderId)
      : database_(std::move(database)), rootFolderId_(std::move(rootFolderId)) {}

  const std::unique_ptr<Database> database_;
  const std::string rootFolderId_;
  std::mutex mutex_;
};

}  // namespace kiv
