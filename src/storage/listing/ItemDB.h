#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "core/base/OpDelegate.h"
#include "core/sqlite/Database.h"
#include "storage/Item.h"

namespace kiv {

// Remembers whole listings of a storage location's directories, for providers that take long or money to list them. It
// begins empty each time: a process that was killed may not have noted its last change.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread.
class ItemDB final {
 public:
  static constexpr std::string_view errorDomain = "ItemDBErrorDomain";
  static constexpr int64_t kNotLoaded = -31;

  static Result<std::unique_ptr<ItemDB>> open(int64_t storageLocationDbId);

  // kNotLoaded when there is no listing, or only one whose opening time is before `opened`.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, OpeningTime opened = {});
  // Call before asking the provider for a listing.
  Result<> willListDirectory(const std::string& path);
  // Stores a directory's listing. Fails with -2 without a listing of the directory above, or if the directory has
  // changed since willListDirectory().
  Result<> setItemsByName(const ItemsByName& items, const std::string& directoryPath, OpeningTime opened = {});
  // Adds an entry to the listing of its directory, or replaces it. Fails with -2 without that listing.
  Result<> setItem(const Item& item, const std::string& path);
  Result<> removeItemIfDirectoryIsLoaded(const std::string& path);
  Result<> removeListings(const std::string& path);  // of the directory and of all below it
  // Removes all listings that could show the item, for when nobody knows whether it is there.
  Result<> removeListingsAbove(const std::string& path);
  Result<> removeAllRows();

  // Locked from before the provider is asked for a directory's listing until it is stored, so that no other thread
  // asks, too.
  Result<std::unique_lock<std::timed_mutex>> lockDirectory(const std::string& path, OpDelegate* opDelegate);

 private:
  explicit ItemDB(std::unique_ptr<Database> database) : database_(std::move(database)) {}

  const std::unique_ptr<Database> database_;
  std::set<std::string> listed_;  // directories being listed, unchanged since; only used in blocks of the database
  std::array<std::timed_mutex, 251> directoryLocks_;  // by the path's hash: some directories share one
};

}  // namespace kiv
