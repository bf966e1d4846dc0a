/*
 * Reads and writes a backup set's configuration as JSON. One field list serves both directions, so
 * a field added there is read and written alike; only the list of directories is handled apart
 * from it. Text that isn't JSON fails in fromData, and nothing after that can fail.
 */
#include "backupset/format/BackupConfig.h"

#include "backupset/format/JSONFields.h"

namespace kiv {

namespace {

void fields(auto& config, auto&& visit) {
  visit("blobStorageClass", config.blobStorageClass);
  visit("blobIdentifierType", config.blobIdentifierType);
  visit("maxPackedItemLength", config.maxPackedItemLength);
  visit("chunkerVersion", config.chunkerVersion);
  visit("computerName", config.computerName);
  visit("computerSerial", config.computerSerial);
  visit("backupName", config.backupName);
  visit("isWORM", config.isWORM);
  visit("isEncrypted", config.isEncrypted);
  visit("containsGlacierArchives", config.containsGlacierArchives);
}

}  // namespace

Result<BackupConfig> BackupConfig::fromData(ByteView data) {
  auto json = json::parse(data);
  if (!json) {
    // The new description says what was being parsed and keeps the parser's own words after it.
    const auto& error = json.error();
    return fail(error.errorWithModifiedDescription("Error parsing BackupConfig JSON: " + error.description()));
  }
  return fromJSON(*json);
}

BackupConfig BackupConfig::fromJSON(const Json& json) {
  BackupConfig config;
  fields(config, ReadFromJSON{json});
  // Entries that aren't text give a null pointer and are skipped; the others keep their order.
  if (auto directories = json::array(json, "additionalUnpackedBlobDirs"))
    for (const Json& directory : *directories)
      if (auto text = directory.get_ptr<const std::string*>()) config.additionalUnpackedBlobDirs.push_back(*text);
  return config;
}

Json BackupConfig::toJSON() const {
  // Written even when there are no directories, as an empty array.
  Json json = {{"additionalUnpackedBlobDirs", additionalUnpackedBlobDirs}};
  fields(*this, WriteToJSON{json});
  return json;
}

}  // namespace kiv
