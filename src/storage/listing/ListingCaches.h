#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "storage/listing/ItemDB.h"
#include "storage/listing/ItemIdCache.h"

namespace kiv {

// The one cache of each storage location, for all who open the location. It is made when it is first asked for. The
// agent makes one of these at its start and lends it to the providers. Any thread.
template <class Cache>
class ListingCaches final {
 public:
  // The arguments are those of Cache::open.
  template <class... Args>
  Result<std::shared_ptr<Cache>> cache(int64_t storageLocationDbId, Args&&... args) {
    const std::lock_guard lock(mutex_);
    auto& known = caches_[storageLocationDbId];
    if (!known) known = TRY(Cache::open(storageLocationDbId, std::forward<Args>(args)...));
    return known;
  }
  // Call when a location is deleted. The cache's files stay.
  void forget(int64_t storageLocationDbId) {
    const std::lock_guard lock(mutex_);
    caches_.erase(storageLocationDbId);
  }

 private:
  std::mutex mutex_;
  std::map<int64_t, std::shared_ptr<Cache>> caches_;
};

using ItemIdCacheFactory = ListingCaches<ItemIdCache>;
using ItemDBFactory = ListingCaches<ItemDB>;

}  // namespace kiv
