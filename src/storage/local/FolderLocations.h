#pragma once

#include "storage/ItemFSRegistry.h"
#include "storage/VolumeLookup.h"

namespace kiv {

// Makes storage locations in folders of local volumes available. Folders on network shares are a provider of their own.
//
// The path of such a location names the volume and the folder inside it: "ROOT:/Backups", "/media/disk:/Backups". A
// plain path, which earlier releases wrote, is brought into this form and saved.
void registerFolderLocations(ItemFSRegistry& registry, VolumeLookup& volumes);

// The location's folder inside the volume. Nothing if the location isn't on this volume.
std::optional<std::string> folderOnVolume(const StorageLocation& location, const Volume& volume);

}  // namespace kiv
