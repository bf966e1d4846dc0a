/*
 * Connects the type "amazondrive" with the registry: one function opens a location as a file
 * system, the other describes the account for new login parameters. Both keep references to the
 * services, and the first also to the caches, so these must outlive the registry.
 */
#include "storage/amazondrive/AmazonDriveLocations.h"

#include "storage/amazondrive/AmazonDrive.h"
#include "storage/cloud/CloudLocations.h"

namespace kiv {

void registerAmazonDriveLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches) {
  registry.add(
      "amazondrive",
      [&](ItemFSRequest& request) -> Result<OpenedItemFS> {
        const StorageLocation& location = request.location;
        // The location's password is the refresh token.
        auto drive = TRY(AmazonDrive::open(services, request.options, request.password.value_or(""), location.dbId,
                                           request.opDelegate));
        return OpenedItemFS{.itemFS = TRY(IdDrive::open(std::move(drive), services.clock, caches, location.dbId,
                                                        request.options.openingTime)),
                            .pathPrefix = location.path.value_or("")};
      },
      [&](ItemFSRequest& request, const Json& params) {
        // Must precede describeDrive, whose callback reads the password.
        if (const auto token = json::text(params, "refreshToken")) request.password = token;
        return describeDrive(request, params, [&] {
          return AmazonDrive::accountEmailAddress(services, request.options, request.password.value_or(""));
        });
      });
}

}  // namespace kiv
