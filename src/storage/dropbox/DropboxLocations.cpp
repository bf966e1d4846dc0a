/*
 * Registers "dropbox" with one function that opens a location and one that describes its account;
 * both take the access token from the request's password.
 */
#include "storage/dropbox/DropboxLocations.h"

#include "storage/cloud/CloudLocations.h"
#include "storage/dropbox/Dropbox.h"

namespace kiv {

void registerDropboxLocations(ItemFSRegistry& registry, CloudServices& services) {
  // The functions kept by the registry hold services by reference, so it must outlive them.
  const auto client = [&services](const ItemFSRequest& request) {
    return std::make_unique<Dropbox>(services, request.options, request.password.value_or(""));
  };
  registry.add(
      "dropbox",
      [client](ItemFSRequest& request) -> Result<OpenedItemFS> {
        return OpenedItemFS{.itemFS = client(request), .pathPrefix = request.location.path.value_or("")};
      },
      [client](ItemFSRequest& request, const Json& params) {
        return describeDrive(request, params, [&] { return client(request)->accountEmailAddress(nullptr); });
      });
}

}  // namespace kiv
