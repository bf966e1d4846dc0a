#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/cloud/CloudClient.h"

namespace kiv {

// Makes storage locations at Dropbox available.
void registerDropboxLocations(ItemFSRegistry& registry, CloudServices& services);

}  // namespace kiv
