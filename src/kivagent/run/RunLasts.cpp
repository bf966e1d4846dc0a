#include "kivagent/run/RunLasts.h"

#include <algorithm>

#include "core/base/ZoLog.h"
#include "model/BackupPlanSchedule.h"

namespace kiv {
namespace {

constexpr auto kValidationInterval = std::chrono::days(30);
constexpr int64_t kHighSeverity = 4;

void change(Run& run, const std::function<void(PlanLasts&)>& change) {
  if (const auto saved = run.environment.lasts.change(run.planDbId(), change); !saved)
    LOG_ERROR("failed to save lasts: {}", saved.error());
}

bool mayValidateByItself(const Run& run) {
  return run.request.mode == RunRequest::kBackup &&
         json::truth(run.request.plan.scheduleJSON, "backUpAndValidate").value_or(true) &&
         run.request.storageLocation.provider().validatesByItself;
}

}  // namespace

void saveSessionStart(Run& run, Date date) {
  change(run, [&](PlanLasts& lasts) {
    run.isFirstSessionOfPlan = !lasts.lastSessionStartDate;
    run.lastSessionWasBrokenOff = lasts.lastSessionWasBrokenOff();
    if (!run.request.backsUp()) return;
    // If the clock was years behind until the network set it, the start date has been changed to the wrong time.
    const auto last = std::max(lasts.lastSessionStartDate, lasts.lastRetentionDate);
    run.isAfterAYear = date - last.value_or(date) > std::chrono::days(400);
    lasts.lastSessionStartDate = date;
  });
}

void chooseValidation(Run& run, Date date) {
  if (!run.request.backsUp()) return;
  change(run, [&](PlanLasts& lasts) {
    auto& lastValidation = lasts.lastBackUpAndValidateSessionStartDate;
    if (lastValidation && *lastValidation + kValidationInterval <= date && !run.lastSessionWasBrokenOff &&
        mayValidateByItself(run))
      run.progress.validating = true;
    // A date in the future was written while the clock was wrong.
    if (!lastValidation || *lastValidation > date) lastValidation = date;
  });
}

void saveValidation(Run& run) {
  change(run, [&](PlanLasts& lasts) { lasts.lastBackUpAndValidateSessionStartDate = run.startDate; });
}

void saveSessionEnd(Run& run, Date date) {
  if (!run.request.backsUp() || run.control.isBrokenOff()) return;
  change(run, [&](PlanLasts& lasts) {
    lasts.lastSessionEndDate = date;
    lasts.killedSessions.reset();
  });
}

bool isDue(const Run& run) {
  const auto lasts = run.environment.lasts.load(run.planDbId());
  const Date time = now();
  const auto next = BackupPlanSchedule::nextScheduledBackupDate(run.request.plan,
                                                                lasts ? lasts->lastSessionEndDate : std::nullopt, time);
  return next && *next <= time;
}

void saveLastCompleteBackupStats(Run& run, const PreparedRun& prepared) {
  if (prepared.folders.empty()) return;
  std::optional<Date> date;
  uint64_t bytes = 0, files = 0;
  const Date current = now();
  for (const auto& folder : prepared.folders) {
    const auto& record = folder->latestCompleteBackupRecord;
    if (!record) continue;
    if (record->node) {
      bytes += record->node->itemSize;
      files += record->node->containedFilesCount;
    }
    if (record->maxErrorSeverity() >= kHighSeverity) continue;
    const Date counted =
        folder->noChangesSinceLastCompleteBackupRecord ? current : record->creationDate.value_or(current);
    date = std::min({date.value_or(current), counted, current});
  }
  change(run, [&](PlanLasts& lasts) {
    // A folder that an error has kept from being read may have an old record only because nothing has changed since.
    // The earlier date may lie in the future if the clock was ahead.
    if (date && run.errors.count() > 0)
      date = std::max(date, std::min<std::optional<Date>>(lasts.lastCompleteSnapshotCreationDate, current));
    lasts.lastCompleteSnapshotCreationDate = date;
    lasts.lastCompleteSnapshotTotalBytes = bytes;
    lasts.lastCompleteSnapshotTotalFiles = files;
  });
}

void saveRetentionOutcome(Run& run, std::string_view outcome, const Error* error) {
  change(run, [&](PlanLasts& lasts) {
    lasts.lastRetentionDate = now();
    lasts.lastRetentionOutcome = outcome;
    lasts.lastRetentionError = error ? std::optional(error->description()) : std::nullopt;
    if (outcome == "applied") lasts.lastRetentionAppliedDate = lasts.lastRetentionDate;
  });
}

}  // namespace kiv
