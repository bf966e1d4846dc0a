#include "storage/googlecloud/GoogleCloudLocations.h"

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "storage/googlecloud/GoogleCloudStorage.h"

namespace kiv {
namespace {

GoogleCloudStorage storageFor(const ItemFSRequest& request, CloudServices& services) {
  return GoogleCloudStorage(services, request.options, request.password.value_or(""));
}

// Only what the service said is kept: a "no" for want of an answer would stand for ever.
Result<bool> isVersioned(ItemFSRequest& request, CloudServices& services) {
  StorageLocation& location = request.location;
  const std::string path = location.path.value_or("");
  if (location.s3BucketVersioningIsOn || std::ranges::count(path, '/') < 2)
    return location.s3BucketVersioningIsOn.value_or(false);
  const std::string bucket = lastPathComponent(path);
  LOG_INFO("checking for versioning on GCS bucket {}", bucket);
  const auto isOn = storageFor(request, services).isObjectRetentionEnabledForBucket(bucket, request.opDelegate);
  if (!isOn) {
    TRY(shouldContinue(request.opDelegate));
    LOG_ERROR("error checking GCS bucket versioning for {}: {}", bucket, isOn.error());
    return false;
  }
  location.s3BucketVersioningIsOn = *isOn;
  TRY(request.saveLocation());
  LOG_INFO("GCS bucket versioning for storage location {} is {}", location.dbId.value_or(0), *isOn ? "ON" : "OFF");
  return *isOn;
}

// Fails at once when the service can't be reached: somebody waits for the answer.
Result<> describe(ItemFSRequest& request, const Json& params, CloudServices& services) {
  StorageLocation& location = request.location;
  if (location.dbId) {
    location.s3BucketVersioningIsOn.reset();  // the old login may not have been told
    return {};
  }
  const auto text = [&](const char* key) { return json::text(params, key).value_or(""); };
  const std::string project = text("projectNumber"), bucket = text("bucketName"), region = text("regionName");
  for (const auto& part : {project, bucket})
    if (part.empty() || part.contains('/'))
      return fail(GoogleCloudStorage::kErrorDomain, -1, "A project number and the name of a bucket are needed.");
  request.password = text("refreshToken");
  location.username = text("emailAddress");
  location.path = fmt::format("/{}/{}", project, bucket);
  if (!region.empty()) location.regionName = region;
  if (!location.name) location.name = bucket;

  GoogleCloudStorage storage = storageFor(request, services);
  if (json::truth(params, "createBucket").value_or(false))
    TRY(storage.createBucket(bucket, project, text("storageClass"), region, nullptr));
  TRY(storage.itemsByNameInDirectory(*location.path, false, nullptr));
  return {};
}

}  // namespace

void registerGoogleCloudLocations(ItemFSRegistry& registry, CloudServices& services) {
  registry.add(
      "googlecloudstorage",
      [&services](ItemFSRequest& request) -> Result<OpenedItemFS> {
        const bool isOn = TRY(isVersioned(request, services));
        return OpenedItemFS{.itemFS = std::make_unique<GoogleCloudStorage>(services, request.options,
                                                                           request.password.value_or(""), isOn),
                            .pathPrefix = request.location.path.value_or("")};
      },
      [&services](ItemFSRequest& request, const Json& params) { return describe(request, params, services); });
}

Result<Json> googleCloudBuckets(CloudServices& services, const Json& params) {
  return GoogleCloudStorage(services, {}, json::text(params, "refreshToken").value_or(""))
      .bucketsWithProjectNumber(json::text(params, "projectNumber").value_or(""), nullptr);
}

}  // namespace kiv
