/*
 * Writes changed locations back through the location store and finds providers by type.
 */
#include "storage/ItemFSRegistry.h"

namespace kiv {

Result<> ItemFSRequest::saveLocation() {
  if (location.dbId) location = TRY(services.locations.saveStorageLocation(location));
  return {};
}

const ItemFSProvider* ItemFSRegistry::provider(std::string_view providerType) const {
  const auto found = providers_.find(providerType);
  // Adding further types leaves this pointer valid.
  return found == providers_.end() ? nullptr : &found->second;
}

}  // namespace kiv
