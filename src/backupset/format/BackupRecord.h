#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/BackupRecordError.h"
#include "backupset/format/Node.h"
#include "core/base/Date.h"

namespace kiv {

// One backup of one folder: when, by whom, with which settings and errors, and the folder's root node, through which
// all its data are reached. Stored as JSON, LZ4-compressed, and encrypted when the set is.
struct BackupRecord {
  static constexpr int32_t kCurrentVersion = 101;
  static constexpr std::string_view kTestMark = "test";  // the agentMark of test records

  bool isComplete = false;
  bool copiedFromSnapshot = false;  // converted from version 6.0
  bool copiedFromCommit = false;    // converted from version 5
  bool archived = false;            // retention leaves it alone
  int32_t version = 0;
  uint32_t computerOSType = 0;
  int32_t nodeTreeVersion = 4;  // of the root node and the folder's trees
  std::optional<std::string> kivVersion;
  std::optional<std::string> agentMark;  // of the agent that wrote it; a copy of that agent has another mark
  std::string backupFolderUUID;
  std::string backupPlanUUID;  // names the backup set
  std::optional<Date> creationDate;
  Json backupPlanJSON;  // the plan as it was; null when absent
  std::optional<std::string> kiv5BucketXML;
  std::optional<std::vector<BackupRecordError>> backupRecordErrors;  // absent when they were not read
  uint64_t unlistedErrorCount = 0;                                   // how many there are in that case
  std::optional<std::string> localPath;
  std::optional<std::string> localMountPoint;
  std::optional<std::string> diskIdentifier;
  std::optional<std::string> volumeName;
  std::string storageClass;
  std::shared_ptr<const Node> node;
  Json kiv5TreeBlobKey;  // carried along as it is; null when absent
  std::optional<std::string> vaultName;

  uint64_t errorCount() const;
  int64_t maxErrorSeverity() const;  // 0 without errors
  bool needsEarlierRecords() const;  // the next backup takes deleted files from them; false if the errors were not read
  std::string relativePath() const;  // in the storage location; two records of one second have one path
  std::optional<Date> objectLockRetainUntilDate() const;

  // The future begins with the next hour. A record with such a date was made while the clock was ahead, or the clock is
  // behind now. Until its time comes, it never counts as the newest, and is last in lists that begin with the newest.
  static Date beginOfFuture() { return std::chrono::floor<std::chrono::hours>(now()) + std::chrono::hours(1); }

  // The list of errors can be long, and most readers need only its length, which JSON then has as "errorCount".
  enum class Errors { listed, counted };
  static Result<BackupRecord> fromJSON(const Json& json, Errors errors = Errors::listed);
  Json toJSON(Errors errors = Errors::listed) const;
};

}  // namespace kiv
