#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "core/http/DataTransferDelegate.h"
#include "core/sqlite/Database.h"
#include "storage/Item.h"

namespace kiv {

// Remembers the identifiers by which a provider knows files and directories, so that a path can be looked up without
// asking for the listing of each directory on the way. All of it can be had again from the provider.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread.
class ItemIdCache final {
 public:
  static constexpr std::string_view errorDomain = "ItemIdCacheErrorDomain";

  struct ItemId {
    std::string itemId;
    bool isDirectory = false;
    bool operator==(const ItemId&) const = default;
  };
  using PathLock = std::shared_ptr<void>;  // until it is destroyed

  // A location has the same root folder each time.
  static Result<std::unique_ptr<ItemIdCache>> open(int64_t storageLocationDbId, std::string rootFolderId);

  // For what must be done once at a time to a path: listing a directory, making it, replacing a file. Others wait, and
  // find the result. Whoever holds a path may go on to those above it, never to those below.
  Result<PathLock> lockPath(const std::string& path, OpDelegate* opDelegate);

  // What is not there is -2: the provider may have it.
  Result<ItemId> selectItemIdForPath(const std::string& path);
  // By this process. An earlier one may have been killed before it noted what it had made.
  bool dirIsLoaded(const std::string& path);

  // Tells something only of a directory that is loaded.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path);
  // Before a provider is asked for a listing. What changes here until setItemsByName() is newer than the listing.
  Result<> willListDirectory(const std::string& path);
  // Replaces the listing and marks the directory as loaded. What was known below a directory that is gone, or is
  // another one now, goes too.
  Result<> setItemsByName(const ItemsByName& items, const std::string& directoryItemId,
                          const std::string& directoryPath);
  // Adds what was made at the provider. Answers the identifier that the path has now: the old one if it had any.
  Result<std::string> insertItem(const Item& item, const std::string& parentItemId, const std::string& path);
  // The same for a file that takes the place of what was there.
  Result<> replaceItem(const Item& item, const std::string& parentItemId, const std::string& path);
  Result<> removeFile(const std::string& path);
  Result<> removeDir(const std::string& path);  // with everything below it
  Result<> markDirNotLoaded(const std::string& path);
  Result<> destroySelf();  // and begin empty

 private:
  ItemIdCache(std::unique_ptr<Database> database, std::string rootFolderId)
      : database_(std::move(database)), rootFolderId_(std::move(rootFolderId)) {}
  void noteChange(const std::string& path);

  const std::unique_ptr<Database> database_;
  const std::string rootFolderId_;

  // By directory that is being listed. Only used inside blocks of the database, which never overlap.
  std::map<std::string, std::set<std::string>> changedNames_;

  std::mutex mutex_;  // guards what follows
  std::condition_variable unlocked_;
  std::set<std::string> lockedPaths_;
};

}  // namespace kiv
