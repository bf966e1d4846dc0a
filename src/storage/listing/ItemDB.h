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

// Remembers whole listings of a storage location's directories, for providers that take long or money to list them. All
// of it can be had again from the provider. It begins empty: a process that was killed may have left a change untold.
//
// Paths begin with "/", the location itself. Each operation is one transaction, on any thread.
class ItemDB final {
 public:
  static constexpr std::string_view errorDomain = "ItemDBErrorDomain";
  static constexpr int64_t kNotLoaded = -31;

  static Result<std::unique_ptr<ItemDB>> open(int64_t storageLocationDbId);

  // kNotLoaded when no listing was stored that may be believed.
  Result<ItemsByName> itemsByNameInDirectory(const std::string& path, OpeningTime opened = {});
  // Called before the provider is asked.
  Result<> willListDirectory(const std::string& path);
  // Replaces a listing. That of the directory above must be there, and no change been told since the provider was
  // asked, or this is -2.
  Result<> setItemsByName(const ItemsByName& items, const std::string& directoryPath, OpeningTime opened = {});
  // Adds an entry to the listing of its directory, or replaces it. Without that listing it is -2.
  Result<> setItem(const Item& item, const std::string& path);
  Result<> removeItemIfDirectoryIsLoaded(const std::string& path);
  Result<> removeListings(const std::string& path);  // of the directory and of all below it
  // All that could show the item, for when nobody knows what has become of it.
  Result<> removeListingsAbove(const std::string& path);
  Result<> removeAllRows();

  // For whoever asks the provider for a directory's listing until it is stored, so that nobody else asks, too.
  Result<std::unique_lock<std::timed_mutex>> lockDirectory(const std::string& path, OpDelegate* opDelegate);

 private:
  explicit ItemDB(std::unique_ptr<Database> database) : database_(std::move(database)) {}

  const std::unique_ptr<Database> database_;
  std::set<std::string> listed_;  // by the provider at this moment, and without a change since. In transactions only
  std::array<std::timed_mutex, 251> directoryLocks_;  // by the path's hash: some directories share one
};

}  // namespace kiv
