#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Makes storage locations at OneDrive and SharePoint available.
void registerMSGraphLocations(ItemFSRegistry& registry, CloudServices& services);

}  // namespace kiv
