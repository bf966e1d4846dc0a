#include "storage/ItemFSRegistry.h"

namespace kiv {

Result<> ItemFSRequest::saveLocation() {
  if (location.dbId) location = TRY(services.locations.saveStorageLocation(location));
  return {};
}

const ItemFSRegistry::Builder* ItemFSRegistry::builderForProviderType(std::string_view providerType) const {
  const auto found = builders_.find(providerType);
  return found == builders_.end() ? nullptr : &found->second;
}

}  // namespace kiv
