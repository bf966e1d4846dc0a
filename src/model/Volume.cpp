/*
 * Converts mounted volumes to and from JSON through one shared list of fields, and describes them
 * in a line of text.
 */
#include "model/Volume.h"

#include <fmt/format.h>

#include "model/DocumentFields.h"

namespace kiv {

// devicePath and mediaPath are not listed, so a volume that has them is not equal to its copy read
// back from JSON.
static void fields(auto& volume, auto&& visit) {
  visit("diskIdentifier", volume.diskIdentifier);
  visit("volumeUUID", volume.volumeUUID);
  visit("volumeName", volume.volumeName);
  visit("mountPoint", volume.mountPoint);
  visit("fileSystem", volume.fileSystem);
  visit("fsTypeName", volume.fsTypeName);
  visit("fsType", volume.fsType);
  visit("device", volume.device);
  visit("owner", volume.owner);
  visit("isMountedDMG", volume.isMountedDMG);
  visit("isLocallyAttachedDisk", volume.isLocallyAttachedDisk);
  visit("dontBrowse", volume.dontBrowse);
  visit("readOnly", volume.readOnly);
}

// A read-only volume of user 501 gives "/Volumes/A (readonly) (owner 501)". Owner 0 is not shown.
std::string Volume::description() const {
  return fmt::format("{}{}{}{}", mountPoint, dontBrowse ? " (dontbrowse)" : "", readOnly ? " (readonly)" : "",
                     owner ? fmt::format(" (owner {})", owner) : "");
}

Json Volume::toJSON() const {
  Json json;
  fields(*this, WriteDocument{json});
  return json;
}

Volume Volume::fromJSON(const Json& json) {
  Volume volume;
  fields(volume, ReadDocument{json});
  return volume;
}

}  // namespace kiv
