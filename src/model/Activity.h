#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "model/DocumentFields.h"

namespace kiv {

// One job as clients see it: a backup, a restore, or the deletion, recovery, download or upload of a backup set. Every
// change of the job makes a new Activity with the same uuid and createdDate.
struct Activity {
  std::optional<Date> createdDate;
  std::optional<Date> updatedDate;
  int32_t dataVersion = 1;
  std::string uuid;
  std::string type;                    // "backup", "restore", "delete", "recover", "download" or "upload"
  std::string subType;                 // of a backup: "backup", "validate", "retention" or "cleanup"
  std::optional<std::string> message;  // status for the user, in one line
  uint64_t countOfBytes = 0;
  uint64_t countOfFiles = 0;
  std::optional<uint64_t> totalBytes;  // once known
  std::optional<uint64_t> totalFiles;
  uint64_t countOfBytesUploaded = 0;  // after compression
  uint64_t countOfFilesUploaded = 0;
  std::optional<std::string> currentFile;
  std::optional<Date> finishedDate;         // absent while the job runs
  std::optional<std::string> snapshotPath;  // of a restore from an earlier format
  bool aborted = false;
  std::optional<std::string> abortReason;
  std::optional<std::string> backupSetUUID;
  std::optional<int64_t> backupPlanDbId;
  std::optional<int64_t> storageLocationDbId;
  std::optional<std::string> activityLogPath;
  std::optional<std::string> remoteActivityLogDir;
  uint64_t errorCount = 0;
  int64_t maxErrorSeverity = 0;  // the highest of its ActivityErrors; set by whoever reads it from the database
  std::optional<Date> restoreFromDate;
  std::vector<std::string> selectedKeys;  // relative paths to restore
  std::optional<std::string> restoreOption;
  std::optional<std::string> restoreDestination;
  std::optional<std::string> pauseReason;  // absent unless paused

  static Activity fromJSON(const Json& json, Form form = Form::agent);
  Json toJSON(Form form = Form::agent) const;
};

}  // namespace kiv
