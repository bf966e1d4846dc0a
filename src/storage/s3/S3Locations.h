#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Makes storage locations at S3, and at six services that speak like it, available.
void registerS3Locations(ItemFSRegistry& registry, CloudServices& services);

// The buckets at "url" of "accessKeyId" and "secretAccessKey", for a client that lets its user choose one.
Result<std::vector<std::string>> s3BucketNames(CloudServices& services, const Json& params);

}  // namespace kiv
