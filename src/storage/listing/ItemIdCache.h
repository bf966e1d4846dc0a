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
// asking for the listing of each directory on the way. All of it can be had again from the provider.
//
// Some providers' listings are late. So for some minutes the cache remembers what was made here, for whoever takes a
// listing to ask after, and leaves out what was removed here.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread.
class ItemIdCache final {
 public:
  static constexpr std::string_view errorDomain = "ItemIdCacheErrorDomain";
  // A listing has at least what is older.
  static constexpr std::chrono::minutes kMostLateness{10};

  struct ItemId {
    std::string itemId;
    bool isDirectory = false;
    bool operator==(const ItemId&) const = default;
  };
  struct Listing {
    ItemsByName items;
    std::vector<std::string> merged;  // directories that have got what lay in others of the same name
    bool isFinal = true;              // or it is asked for again in some minutes
  };
  using PathLock = std::shared_ptr<void>;  // until it is destroyed

  static Result<std::unique_ptr<ItemIdCache>> open(int64_t storageLocationDbId);

  // For what must be done once at a time to a path: listing a directory, making it, replacing a file. Others wait, and
  // find the result. Whoever holds a path may go on to those above it, never to those below.
  Result<PathLock> lockPath(const std::string& path, OpDelegate* opDelegate);

  // Nothing: no listing of the directory is known that may be believed, so only the provider can tell. An item that is
  // not there is -2.
  Result<std::optional<ItemsByName>> itemsByNameInDirectory(const std::string& path, OpeningTime opened = {});
  Result<std::optional<ItemId>> itemIdForPath(const std::string& path, OpeningTime opened = {});
  // What was made here so lately that the provider's listing may lack it. Also the directories in which that lies.
  Result<std::vector<Item>> newItemsInDirectory(const std::string& path);

  // Before a provider is asked for a listing. What changes here until setItemsByName() is newer than the listing.
  Result<> willListDirectory(const std::string& path);
  // Answers what is in the directory now. It stays known unless somebody has forgotten it since willListDirectory().
  Result<ItemsByName> setItemsByName(const Listing& listing, const std::string& directoryPath, OpeningTime opened = {});
  // Adds what was made at the provider. Answers the identifier that the path has now: the old one if it had any.
  Result<std::string> insertItem(Item item, const std::string& path);
  // The same for a file that takes the place of what was there.
  Result<> replaceItem(const Item& item, const std::string& path);
  Result<> removeItem(const std::string& path, const std::string& itemId);  // with everything below it
  // The provider is asked for it again.
  Result<> forgetListing(const std::string& path);
  Result<> forgetListings(const std::string& path);  // also those of all directories below
  Result<> destroySelf();                            // and begin empty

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
