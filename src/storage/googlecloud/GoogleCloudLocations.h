#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Makes buckets at Google Cloud Storage available as storage locations.
void registerGoogleCloudLocations(ItemFSRegistry& registry, CloudServices& services);

// The buckets of a project, for a client that lets its user choose one: "refreshToken", "projectNumber".
Result<Json> googleCloudBuckets(CloudServices& services, const Json& params);

}  // namespace kiv
