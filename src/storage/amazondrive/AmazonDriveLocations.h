#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {

// Makes storage locations at Amazon Drive available.
void registerAmazonDriveLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches);

}  // namespace kiv
