#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {

// Makes storage locations at pCloud available.
void registerPCloudLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches);

}  // namespace kiv
