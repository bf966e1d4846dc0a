#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"
#include "storage/listing/ListingCaches.h"

namespace kiv {

// Makes storage locations at B2 available: each is a bucket.
void registerB2Locations(ItemFSRegistry& registry, CloudServices& services, ItemDBFactory& itemDBs);

// The buckets of a "keyId" with its "applicationKey", as the service describes them.
Result<Json> b2Buckets(CloudServices& services, const Json& params);

}  // namespace kiv
