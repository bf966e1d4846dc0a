/*
 * Turns the description of a backup folder into JSON and back through one list of keys, so that
 * both directions agree. Reading reports no failure: a missing text becomes empty or absent, and a
 * missing flag false.
 */
#include "backupset/format/BackupFolderInfo.h"

#include "backupset/format/JSONFields.h"

namespace kiv {

static void fields(auto& info, auto&& visit) {
  visit("uuid", info.uuid);
  visit("name", info.name);
  visit("storageClass", info.storageClass);
  visit("localMountPoint", info.localMountPoint);
  visit("diskIdentifier", info.diskIdentifier);
  visit("localPath", info.localPath);
  visit("migratedFromKiv60", info.migratedFromKiv60);
  visit("migratedFromKiv5", info.migratedFromKiv5);
}

BackupFolderInfo BackupFolderInfo::fromJSON(const Json& json) {
  BackupFolderInfo info;
  fields(info, ReadFromJSON{json});
  return info;
}

Json BackupFolderInfo::toJSON() const {
  Json json;
  fields(*this, WriteToJSON{json});
  return json;
}

}  // namespace kiv
