#include "kivagent/upkeep/BackupSetJob.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/Sleep.h"
#include "core/base/Text.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"

namespace kiv {

constexpr std::chrono::milliseconds kLockInterval{500};

BackupSetJob::BackupSetJob(const Kind& kind, BackupSetJobRequest request, const BackupSetJobServices& services)
    : kind_(kind),
      request_(std::move(request)),
      services_(services),
      job_(kind.log, request_.activity, kind.errorDomain, services.host, [this](Activity& activity) {
        activity.message = message_.load();
        activity.countOfBytes = bytes_;
        activity.countOfFiles = files_;
        if (!kind_.countsAreTotals) return;
        activity.totalBytes = activity.countOfBytes;
        activity.totalFiles = activity.countOfFiles;
      }) {}

void BackupSetJob::run() {
  job_.begin(kind_.name);
  job_.log.writeLine(fmt::format("{} backup set {} {} {}", kind_.doing, request_.backupSetUUID, kind_.preposition,
                                 request_.storageLocation.name.value_or("")));
  if (const auto worked = withinMemory([this] { return waitAndWork(); }); !worked) errorOccurred(worked.error());
  if (const auto reason = job_.activity().abortReason) job_.log.writeLine("Stopped before it was done: " + *reason);
  job_.log.writeLine(fmt::format("Kiv {} activity ended", lowercase(kind_.name)));
  message_ = kind_.done;
  job_.end();
}

void BackupSetJob::errorOccurred(const Error& error) {
  if (error.isErrorWithDomain(kind_.errorDomain, code::kStopped)) return;
  LOG_ERROR("{} of backup set {}: {}", lowercase(kind_.name), request_.backupSetUUID, error);
  job_.recordError(error, kind_.beforeError + error.description());
}

Result<> BackupSetJob::waitAndWork() {
  // An empty text would name all sets of the location.
  if (!BackupSetPaths::isBackupSetUUID(request_.backupSetUUID))
    return fail(kind_.errorDomain, -1, fmt::format("not the UUID of a backup set: {:?}", request_.backupSetUUID));

  std::unique_ptr<BackupSetLocks::Lease> lease;
  const auto tryLease = [&] {
    lease = services_.locks.tryLease(request_.storageLocation.dbId.value_or(0), request_.backupSetUUID);
    return lease != nullptr;
  };
  if (kind_.changesSet)
    while (!tryLease() && sleepUntil(job_.stopToken(), std::chrono::steady_clock::now() + kLockInterval)) continue;
  TRY(job_.opShouldContinue());

  message_ = kind_.doing;
  StorageLocation location = request_.storageLocation;
  const auto slfs = TRY(StorageLocationFS::open(location, services_.storage, &job_,
                                                {.tempRelativePath = BackupSetPaths(request_.backupSetUUID).temp()}));
  return work(slfs);
}

}  // namespace kiv
