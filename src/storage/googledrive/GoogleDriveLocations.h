#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {

// Makes storage locations at Google Drive available.
void registerGoogleDriveLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches);

}  // namespace kiv
