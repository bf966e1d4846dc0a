#pragma once

#include "kivagent/upkeep/BackupRecordThinner.h"
#include "kivagent/upkeep/BackupSetJob.h"

namespace kiv {

// Applies the retention rules of a plan outside its backups: as of now, and of each hour of the days to come.
class ThinningJob final : public BackupSetJob {
 public:
  ThinningJob(BackupPlan plan, int64_t days, BackupRecordThinner::RecordWasDeleted recordWasDeleted,
              BackupSetJobRequest request, const BackupSetJobServices& services)
      : BackupSetJob({.log = ActivityLogger::kBackup,
                      .errorDomain = "ThinningJobErrorDomain",
                      .name = "Thinning",
                      .doing = "Thinning",
                      .preposition = "at",
                      .done = "finished"},
                     std::move(request), services),
        plan_(std::move(plan)),
        days_(days),
        recordWasDeleted_(std::move(recordWasDeleted)) {}

 private:
  Result<> work(const StorageLocationFS& slfs) override;

  const BackupPlan plan_;
  const int64_t days_;
  const BackupRecordThinner::RecordWasDeleted recordWasDeleted_;  // may be absent
};

}  // namespace kiv
