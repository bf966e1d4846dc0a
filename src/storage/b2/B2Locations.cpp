#include "storage/b2/B2Locations.h"

#include "storage/b2/B2ItemFS.h"

namespace kiv {
namespace {

Result<> describe(CloudServices& services, ItemFSRequest& request, const Json& params) {
  StorageLocation& location = request.location;
  if (location.dbId) return {};
  location.username = json::text(params, "keyId");
  request.password = json::text(params, "applicationKey");
  const std::string bucket = json::text(params, "bucketName").value_or("");
  if (bucket.empty()) return fail(B2::kErrorDomain, -1, "missing bucket name");
  location.path = "/" + bucket;
  if (!location.name) location.name = bucket;
  if (!json::truth(params, "createBucket").value_or(false)) return {};
  return B2(services, request.options, location.username.value_or(""), request.password.value_or(""))
      .createBucket(bucket, true, nullptr);
}

}  // namespace

void registerB2Locations(ItemFSRegistry& registry, CloudServices& services, ItemDBFactory& itemDBs) {
  registry.add(
      "b2",
      [&](ItemFSRequest& request) -> Result<OpenedItemFS> {
        const StorageLocation& location = request.location;
        const auto cache = location.dbId ? TRY(itemDBs.cache(*location.dbId)) : nullptr;
        return OpenedItemFS{
            .itemFS = std::make_unique<B2ItemFS>(services, request.options, location.username.value_or(""),
                                                 request.password.value_or(""), cache),
            .pathPrefix = location.path.value_or("")};
      },
      [&](ItemFSRequest& request, const Json& params) { return describe(services, request, params); });
}

Result<Json> b2Buckets(CloudServices& services, const Json& params) {
  return TRY(
      B2(services, {}, json::text(params, "keyId").value_or(""), json::text(params, "applicationKey").value_or(""))
          .buckets(nullptr));
}

}  // namespace kiv
