/*
 * Converts backup records to and from JSON, and derives from them the number and severity of
 * errors, the path and the lock date. Plain fields go through one list of keys used in both
 * directions; the date, plan, errors and node are handled apart, since the generic visitors know
 * only numbers, flags and texts. A record read with its errors merely counted has no list, and the
 * methods that look at errors depend on that difference.
 */
#include "backupset/format/BackupRecord.h"

#include <algorithm>

#include "backupset/format/BackupSetPaths.h"
#include "backupset/format/JSONFields.h"

namespace kiv {

static void fields(auto& record, auto&& visit) {
  visit("version", record.version);
  visit("kivVersion", record.kivVersion);
  visit("agentMark", record.agentMark);
  visit("backupFolderUUID", record.backupFolderUUID);
  visit("backupPlanUUID", record.backupPlanUUID);
  visit("computerOSType", record.computerOSType);
  visit("isComplete", record.isComplete);
  visit("kiv5BucketXML", record.kiv5BucketXML);
  visit("localPath", record.localPath);
  visit("localMountPoint", record.localMountPoint);
  visit("diskIdentifier", record.diskIdentifier);
  visit("volumeName", record.volumeName);
  visit("storageClass", record.storageClass);
  visit("copiedFromSnapshot", record.copiedFromSnapshot);
  visit("copiedFromCommit", record.copiedFromCommit);
  visit("nodeTreeVersion", record.nodeTreeVersion);
  visit("vaultName", record.vaultName);
  visit("archived", record.archived);
}

uint64_t BackupRecord::errorCount() const {
  return backupRecordErrors ? backupRecordErrors->size() : unlistedErrorCount;
}

// Starts at 0, so errors with a negative severity and a list that was not read both give 0.
int64_t BackupRecord::maxErrorSeverity() const {
  int64_t severity = 0;
  if (backupRecordErrors)
    for (const auto& error : *backupRecordErrors) severity = std::max(severity, error.severity);
  return severity;
}

bool BackupRecord::needsEarlierRecords() const {
  return backupRecordErrors && std::ranges::any_of(*backupRecordErrors, &BackupRecordError::needsEarlierRecords);
}

std::string BackupRecord::relativePath() const {
  return BackupSetPaths(backupPlanUUID).backupRecord(backupFolderUUID, creationDate.value_or(Date()));
}

// Nothing without a date or objectLockDays. A missing interval counts as 0: 30 days with an
// interval of 7 lock for 37 days, 30 days alone for 30.
std::optional<Date> BackupRecord::objectLockRetainUntilDate() const {
  const auto days = json::number(backupPlanJSON, "objectLockDays");
  if (!days || !creationDate) return {};
  const double interval = json::number(backupPlanJSON, "objectLockUpdateIntervalDays").value_or(0);
  return addDays(*creationDate, *days + interval);
}

Result<BackupRecord> BackupRecord::fromJSON(const Json& json, Errors errors) {
  BackupRecord record;
  // This overwrites defaults, too: without its key, nodeTreeVersion becomes 0, not 4.
  fields(record, ReadFromJSON{json});
  record.creationDate = json::date(json, "creationDate");
  if (auto plan = json::object(json, "backupPlanJSON")) record.backupPlanJSON = *plan;
  if (auto key = json::object(json, "kiv5TreeBlobKey")) record.kiv5TreeBlobKey = *key;
  const Json* list = json::array(json, "backupRecordErrors");
  if (errors == Errors::listed) {
    // The optional is filled even when the JSON has no list, so that errorCount() takes the size
    // of the list, here 0.
    record.backupRecordErrors.emplace();
    if (list)
      std::ranges::transform(*list, std::back_inserter(*record.backupRecordErrors), BackupRecordError::fromJSON);
  } else if (list) {
    record.unlistedErrorCount = list->size();
  }
  // Only a damaged node makes the whole record fail; without one the pointer stays null.
  if (auto object = json::object(json, "node")) {
    Node node = TRY(Node::fromJSON(*object));
    record.node = std::make_shared<const Node>(std::move(node));
  }
  return record;
}

Json BackupRecord::toJSON(Errors errors) const {
  Json json = {{"relativePath", relativePath()}};
  fields(*this, WriteToJSON{json});
  json::setDate(json, "creationDate", creationDate);
  if (!backupPlanJSON.is_null()) json["backupPlanJSON"] = backupPlanJSON;
  if (!kiv5TreeBlobKey.is_null()) json["kiv5TreeBlobKey"] = kiv5TreeBlobKey;
  // A record whose errors were only counted writes their number even when asked for the list,
  // which it lacks.
  if (errors == Errors::listed && backupRecordErrors) {
    Json& list = json["backupRecordErrors"] = Json::array();
    for (const auto& error : *backupRecordErrors) list.push_back(error.toJSON());
  } else {
    json["errorCount"] = errorCount();
  }
  if (node) json["node"] = node->toJSON();
  return json;
}

}  // namespace kiv
