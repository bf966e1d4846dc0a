#include "model/Activity.h"

namespace kiv {

static void fields(auto& activity, Form form, auto&& visit) {
  visit("createdTime", activity.createdDate);
  visit("updatedTime", activity.updatedDate);
  visit("dataVersion", activity.dataVersion);
  visit("uuid", activity.uuid);
  visit("type", activity.type);
  visit("subType", activity.subType);
  visit("message", activity.message);
  visit("countOfBytes", activity.countOfBytes);
  visit("countOfFiles", activity.countOfFiles);
  visit("totalBytes", activity.totalBytes);
  visit("totalFiles", activity.totalFiles);
  visit("countOfBytesUploaded", activity.countOfBytesUploaded);
  visit("countOfFilesUploaded", activity.countOfFilesUploaded);
  visit("currentFile", activity.currentFile);
  visit("finishedTime", activity.finishedDate);
  visit("snapshotPath", activity.snapshotPath);
  visit("aborted", activity.aborted);
  visit("abortReason", activity.abortReason);
  visit("backupSetUUID", activity.backupSetUUID);
  visit("backupPlanDbId", activity.backupPlanDbId);
  visit("activityLogPath", activity.activityLogPath);
  visit("errorCount", activity.errorCount);
  visit("maxErrorSeverity", activity.maxErrorSeverity);
  visit("restoreFromDate", activity.restoreFromDate);
  visit("restoreOption", activity.restoreOption);
  visit("restoreDestination", activity.restoreDestination);
  visit("pauseReason", activity.pauseReason);
  if (form == Form::client) return;
  visit("storageLocationDbId", activity.storageLocationDbId);
  visit("remoteActivityLogDir", activity.remoteActivityLogDir);
}

Activity Activity::fromJSON(const Json& json, Form form) {
  Activity activity;
  fields(activity, form, ReadDocument{json});
  ReadDocument{json}("selectedKeys", activity.selectedKeys);
  return activity;
}

Json Activity::toJSON(Form form) const {
  Json json;
  fields(*this, form, WriteDocument{json});
  if (!selectedKeys.empty()) json["selectedKeys"] = selectedKeys;
  return json;
}

}  // namespace kiv
