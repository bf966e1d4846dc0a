#include "storage/googledrive/GoogleDriveLocations.h"

#include "storage/googledrive/GoogleDrive.h"

namespace kiv {
namespace {

Result<> describe(ItemFSRequest& request, const Json& params) {
  StorageLocation& location = request.location;
  if (const Json* const given = json::object(params, "storageLocation")) {
    const auto described = StorageLocation::fromJSON(*given);
    location.name = described.name;
    location.username = described.username;
    location.path = described.path;
    location.oauthClientName = described.oauthClientName;
  }
  if (!location.name) location.name = location.username.value_or(std::string(location.provider().displayName));
  if (!location.path) location.path = "/me/Kiv Backup Data";
  return {};
}

}  // namespace

void registerGoogleDriveLocations(ItemFSRegistry& registry, CloudServices& services, ItemIdCacheFactory& caches) {
  registry.add(
      "googledrive",
      [&](ItemFSRequest& request) -> Result<OpenedItemFS> {
        const StorageLocation& location = request.location;
        const std::string path = location.path.value_or("/me");
        auto drive = std::make_unique<GoogleDrive>(
            services, request.options,
            GoogleDrive::Account{location.username.value_or(""), request.password.value_or(""),
                                 location.oauthClientName.value_or("")},
            path);
        return OpenedItemFS{.itemFS = TRY(IdDrive::open(std::move(drive), services.clock, caches, location.dbId,
                                                        request.options.openingTime)),
                            .pathPrefix = path};
      },
      describe);
}

}  // namespace kiv
