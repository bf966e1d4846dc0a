#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/base/Result.h"

namespace kiv {

// What a plan's runs leave behind on this computer: how its last sessions, its last complete backup, retention and the
// rebuilds of its index went. A plain value; absent means that it never happened.
struct PlanLasts {
  std::optional<Date> lastSessionStartDate;
  std::optional<Date> lastSessionEndDate;
  std::optional<uint64_t> killedSessions;  // backups in a row that a crash or kill of the agent broke off
  std::optional<Date> lastBackUpAndValidateSessionStartDate;
  std::optional<Date> lastCompleteSnapshotCreationDate;  // as the clock was then, which may have been ahead
  uint64_t lastCompleteSnapshotTotalBytes = 0;
  uint64_t lastCompleteSnapshotTotalFiles = 0;
  std::optional<Date> lastRetentionDate;
  std::optional<std::string> lastRetentionOutcome;  // "keepAll", "skippedBackupErrors", "applied" or "failed"
  std::optional<std::string> lastRetentionError;
  std::optional<Date> lastRetentionAppliedDate;
  std::optional<Date> lastOtherAgentDate;             // when a run last found new records of another agent
  std::optional<std::string> pendingDBRebuildReason;  // for the next run
  std::optional<Date> lastDBRebuildDate;
  std::optional<std::string> lastDBRebuildReason;
  bool lastDBRebuildSucceeded = false;
  bool lastDBRebuildDBFileExisted = false;
  double lastDBRebuildSeconds = 0;
  uint64_t lastDBRebuildPackDownloadBytes = 0;
  uint64_t dbRebuildCount = 0;

  bool lastSessionWasBrokenOff() const { return lastSessionStartDate > lastSessionEndDate; }  // or it still runs
  // If a session's date is in the future, it was written while the clock was wrong: both dates are set to now. But when
  // only the start is, that session was broken off, and the end of the one before stays, so that the backup is still
  // due. Returns whether any date was in the future.
  bool correctFutureDates();
  static PlanLasts fromJSON(const Json& json);
  Json toJSON() const;
};

// Keeps the lasts of all plans, in a small file for each. The agent makes one store and lends it; any thread may use
// it.
class PlanLastsStore final {
 public:
  explicit PlanLastsStore(const std::string& applicationSupportDir);

  std::string pathForId(int64_t planDbId) const;

  // Without a file, or with a damaged one, nothing is set. Corrected dates are saved: were they "now" each time, a
  // schedule that counts from them would never come to its next backup.
  Result<PlanLasts> load(int64_t planDbId) const;
  // Reads, changes and writes, with no other change between. A damaged file is set aside.
  Result<> change(int64_t planDbId, const std::function<void(PlanLasts&)>& change) const;
  Result<> deleteForId(int64_t planDbId);

  // Only logs a failure.
  void setPendingDBRebuildReason(const std::string& reason, int64_t planDbId);

 private:
  const std::string directory_;
  mutable std::mutex mutex_;  // held while a file changes
};

}  // namespace kiv
