/*
 * Converts one error of a backup record to and from JSON through a single list of keys. Reading
 * reports no failure: missing numbers become 0, so an error without a code does not match
 * kToTryAgain and asks for no earlier records.
 */
#include "backupset/format/BackupRecordError.h"

#include "backupset/format/JSONFields.h"

namespace kiv {

static void fields(auto& error, auto&& visit) {
  visit("pathIsDirectory", error.pathIsDirectory);
  visit("errorMessage", error.errorMessage);
  visit("localPath", error.localPath);
  visit("diskIdentifier", error.diskIdentifier);
  visit("volumeName", error.volumeName);
  visit("relativePath", error.relativePath);
  visit("severity", error.severity);
  visit("errorDomain", error.errorDomain);
  visit("errorCode", error.errorCode);
}

BackupRecordError BackupRecordError::fromJSON(const Json& json) {
  BackupRecordError error;
  fields(error, ReadFromJSON{json});
  return error;
}

Json BackupRecordError::toJSON() const {
  Json json;
  fields(*this, WriteToJSON{json});
  return json;
}

}  // namespace kiv
