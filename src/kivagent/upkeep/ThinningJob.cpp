/*
 * Thins the records of one plan as of now and of later hours, and logs how each round went. An
 * error in one round is reported and the next round still runs.
 */
#include "kivagent/upkeep/ThinningJob.h"

#include "kivagent/upkeep/BackupRecordThinnerInitializer.h"

namespace kiv {

Result<> ThinningJob::work(const StorageLocationFS& slfs) {
  if (plan_.retainAll) {
    job_.log.writeLine("This plan keeps all backup records.");
    return {};
  }
  const auto opened = TRY(BackupRecordThinnerInitializer::createBackupRecordThinner(
      plan_, slfs, request_.storageLocation.providerType, services_.storage.secrets, services_.recordsInUse,
      [this](const std::string& line) { job_.log.writeLine(line); }, recordWasDeleted_, &job_));
  // The division rounds down, so 2 days give hours 0 to 47, and 0 days give no round at all.
  for (int64_t hour = 0; hour / 24 < days_; ++hour) {
    const auto thinned = opened->thinner->thinBackupRecordsAsOf(now() + std::chrono::hours(hour), &job_);
    // Asked before the result is looked at, so that a stopped job ends here and doesn't report the
    // round as failed.
    TRY(job_.opShouldContinue());
    if (thinned)
      job_.log.writeLine("Thinning operation completed.");
    else
      errorOccurred(thinned.error());
  }
  return {};
}

}  // namespace kiv
