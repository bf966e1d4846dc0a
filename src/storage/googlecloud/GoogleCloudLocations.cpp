/*
 * Makes Google Cloud Storage known to the registry with two functions: one opens a location that
 * is already described, the other fills in a location from a client's parameters and tries it out
 * with a listing. Both rely on the path "/PROJECT/BUCKET" and on the refresh token being the
 * request's password. The functions hold the services by reference, so these must live as long as
 * the registry may call them.
 */
#include "storage/googlecloud/GoogleCloudLocations.h"

#include <algorithm>

#include "core/base/Text.h"
#include "storage/cloud/CloudLocations.h"
#include "storage/googlecloud/GoogleCloudStorage.h"

namespace kiv {
namespace {

GoogleCloudStorage storageFor(const ItemFSRequest& request, CloudServices& services) {
  return GoogleCloudStorage(services, request.options, request.password.value_or(""));
}

// Fails at once when the service can't be reached: somebody waits for the answer.
Result<> describe(ItemFSRequest& request, const Json& params, CloudServices& services) {
  StorageLocation& location = request.location;
  // A location that has a dbId keeps its path, name and password; none of the parameters is read.
  if (location.dbId) {
    location.s3BucketVersioningIsOn.reset();  // the service may not have told the old login
    return {};
  }
  const auto text = [&](const char* key) { return json::text(params, key).value_or(""); };
  const std::string project = text("projectNumber"), bucket = text("bucketName"), region = text("regionName");
  // A slash would shift the parts of the path: project "a/b" would give "/a/b/bucket", which reads
  // as bucket "b" of project "a".
  for (const auto& part : {project, bucket})
    if (part.empty() || part.contains('/'))
      return fail(GoogleCloudStorage::kErrorDomain, -1, "A project number and the name of a bucket are needed.");
  // Must be set before storageFor() is called, which takes the token from the request.
  request.password = text("refreshToken");
  location.username = text("emailAddress");
  location.path = fmt::format("/{}/{}", project, bucket);
  if (!region.empty()) location.regionName = region;
  if (!location.name) location.name = bucket;

  GoogleCloudStorage storage = storageFor(request, services);
  if (json::truth(params, "createBucket").value_or(false))
    TRY(storage.createBucket(bucket, project, text("storageClass"), region, nullptr));
  // The items don't matter, only that the login can list the bucket. A bucket that is to be
  // created must exist by now.
  TRY(storage.itemsByNameInDirectory(*location.path, false, nullptr));
  return {};
}

}  // namespace

void registerGoogleCloudLocations(ItemFSRegistry& registry, CloudServices& services) {
  registry.add(
      "googlecloudstorage",
      [&services](ItemFSRequest& request) -> Result<OpenedItemFS> {
        const std::string path = request.location.path.value_or("");  // "/PROJECT/BUCKET"
        // "/123" has one slash and names a whole project, so there is no bucket to ask about;
        // "/123/backups" has two and gives "backups".
        const std::string bucket = std::ranges::count(path, '/') < 2 ? "" : lastPathComponent(path);
        const bool isOn = TRY(isBucketVersioned(request, bucket, [&] {
          return storageFor(request, services).isObjectRetentionEnabledForBucket(bucket, request.opDelegate);
        }));
        return OpenedItemFS{.itemFS = std::make_unique<GoogleCloudStorage>(services, request.options,
                                                                           request.password.value_or(""), isOn),
                            .pathPrefix = path};
      },
      [&services](ItemFSRequest& request, const Json& params) { return describe(request, params, services); });
}

Result<Json> googleCloudBuckets(CloudServices& services, const Json& params) {
  return GoogleCloudStorage(services, {}, json::text(params, "refreshToken").value_or(""))
      .bucketsWithProjectNumber(json::text(params, "projectNumber").value_or(""), nullptr);
}

}  // namespace kiv
