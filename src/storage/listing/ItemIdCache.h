#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/base/OpDelegate.h"
#include "core/sqlite/Database.h"
#include "storage/Item.h"

namespace kiv {

// Remembers the identifiers by which a provider knows files and directories, so that a path can be looked up without
// asking for the listing of each directory on the way. All of them can be fetched again from the provider.
//
// Some providers list changes late. So the cache remembers for some minutes what was made and removed here: removed
// items are left out of late listings, and the provider is asked for new ones that a listing lacks.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread.
class ItemIdCache final {
 public:
  static constexpr std::string_view errorDomain = "ItemIdCacheErrorDomain";
  // Listings have all items that are older than this.
  static constexpr std::chrono::minutes kMostLateness{10};

  struct ItemId {
    std::string itemId;
    bool isDirectory = false;
    bool operator==(const ItemId&) const = default;
  };
  struct Listing {
    ItemsByName items;
    std::vector<std::string> merged;  // directories that have got the items of others with the same name
    bool isFinal = true;              // otherwise the provider is asked again in some minutes
  };
  using PathLock = std::shared_ptr<void>;  // the path is locked until this is destroyed

  static Result<std::unique_ptr<ItemIdCache>> open(int64_t storageLocationDbId);

  // Lock a path while listing or making the directory there, or while storing or removing a file. Other threads wait,
  // and then find the result. Whoever has locked a path may also lock those above it, never those below.
  Result<PathLock> lockPath(const std::string& path, OpDelegate* opDelegate);

  // Without a listing of the directory, or with one whose opening time is before `opened`, these two give nothing: only
  // the provider can tell. A missing item is -2.
  Result<std::optional<ItemsByName>> itemsByNameInDirectory(const std::string& path, OpeningTime opened = {});
  Result<std::optional<ItemId>> itemIdForPath(const std::string& path, OpeningTime opened = {});
  // The items of a directory that were made here so lately that the provider's listing may lack them, or that contain
  // such items.
  Result<std::vector<Item>> newItemsInDirectory(const std::string& path);

  // Call before asking a provider for a listing. Changes made here until setItemsByName() are newer than that listing.
  Result<> willListDirectory(const std::string& path);
  // Stores a listing, and returns what is in the directory now. The listing stays known unless it was forgotten since
  // willListDirectory().
  Result<ItemsByName> setItemsByName(const Listing& listing, const std::string& directoryPath, OpeningTime opened = {});
  // Adds an item that was made at the provider. Returns the identifier that the path has now: the old one if it had
  // any.
  Result<std::string> insertItem(Item item, const std::string& path);
  // Adds a file that has replaced the item at its path.
  Result<> replaceItem(const Item& item, const std::string& path);
  Result<> removeItem(const std::string& path, const std::string& itemId);  // with everything below it
  // Makes the next listing of the directory come from the provider.
  Result<> forgetListing(const std::string& path);
  Result<> forgetListings(const std::string& path);  // also those of all directories below
  Result<> destroySelf();                            // removes all content

 private:
  explicit ItemIdCache(std::unique_ptr<Database> database) : database_(std::move(database)) {}
  void noteChange(const std::string& path);
  Result<> forgetListings(Connection& db, const std::string& path);
  Result<> removeAtAndBelow(Connection& db, const std::string& path);

  const std::unique_ptr<Database> database_;

  // Only used inside blocks of the database, which never overlap.
  struct BeingListed {
    std::set<std::string> changedNames;
    bool isForgotten = false;
  };
  std::map<std::string, BeingListed> beingListed_;  // by directory
  std::map<std::string, std::chrono::steady_clock::time_point> removedIds_;

  std::mutex mutex_;  // guards what follows
  std::condition_variable unlocked_;
  std::set<std::string> lockedPaths_;
};

}  // namespace kiv
