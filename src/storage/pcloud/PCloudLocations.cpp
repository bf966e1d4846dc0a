#include "storage/pcloud/PCloudLocations.h"

#include "storage/cloud/CloudLocations.h"
#include "storage/pcloud/PCloud.h"

namespace kiv {

void registerPCloudLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches) {
  const auto client = [&services](const ItemFSRequest& request) {
    return std::make_unique<PCloud>(services, request.options, request.password.value_or(""),
                                    request.location.hostname.value_or(""));
  };
  registry.add(
      "pcloud",
      [&services, &caches, client](ItemFSRequest& request) -> Result<OpenedItemFS> {
        return OpenedItemFS{.itemFS = TRY(IdDrive::open(client(request), services.clock, caches, request.location.dbId,
                                                        request.options.openingTime)),
                            .pathPrefix = request.location.path.value_or("")};
      },
      [client](ItemFSRequest& request, const Json& params) {
        return describeDrive(request, params, [&] { return client(request)->accountEmailAddress(nullptr); });
      });
}

}  // namespace kiv
