#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/shares/NetworkVolumes.h"

namespace kiv {

// Makes storage locations in folders on saved network shares available. The path of such a location names the share and
// the folder in it: "//server/share:/Backups".
void registerShareLocations(ItemFSRegistry& registry, NetworkVolumes& volumes);

}  // namespace kiv
