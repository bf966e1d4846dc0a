#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/sftp/SFTPServerFactory.h"

namespace kiv {

// Makes storage locations on SFTP servers available.
void registerSFTPLocations(ItemFSRegistry& registry, SFTPServerFactory& servers);

}  // namespace kiv
