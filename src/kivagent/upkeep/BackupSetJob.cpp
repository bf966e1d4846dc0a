#include "kivagent/upkeep/BackupSetJob.h"

#include "backupset/format/BackupSetPaths.h"
#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"

namespace kiv {

constexpr std::chrono::milliseconds kLockInterval{500};

BackupSetJob::BackupSetJob(const Words& words, std::string_view errorDomain, BackupSetJobRequest request,
                           const BackupSetJobServices& services)
    : request_(std::move(request)),
      job_(ActivityLogger::kDelete, request_.activity, errorDomain, services.host,
           [this](Activity& activity) {
             activity.message = message_.load();
             activity.countOfBytes = bytes_;
             activity.countOfFiles = files_;
           }),
      words_(words),
      errorDomain_(errorDomain),
      services_(services) {}

void BackupSetJob::run() {
  job_.begin(words_.name);
  job_.log.writeLine(fmt::format("{} backup set {} from {}", words_.doing, request_.backupSetUUID,
                                 request_.storageLocation.name.value_or("")));
  if (const auto worked = workWithLease(); !worked) errorOccurred(worked.error());
  job_.log.writeLine(fmt::format("Kiv {} activity ended", words_.lowercaseName));
  message_ = words_.done;
  job_.end();
}

void BackupSetJob::errorOccurred(const Error& error) {
  if (error.isErrorWithDomain(errorDomain_, ActivityJob::kStopped)) return;
  LOG_ERROR("{} of backup set {}: {}", words_.lowercaseName, request_.backupSetUUID, error);
  job_.recordError(error, error.description());
}

Result<> BackupSetJob::workWithLease() {
  // An empty text would name all sets of the location.
  if (!BackupSetPaths::isBackupSetUUID(request_.backupSetUUID))
    return fail(errorDomain_, -1, fmt::format("not the UUID of a backup set: {:?}", request_.backupSetUUID));

  const int64_t locationDbId = request_.storageLocation.dbId.value_or(0);
  auto lease = services_.locks.tryLease(locationDbId, request_.backupSetUUID);
  while (!lease && sleepUntil(job_.stopToken(), std::chrono::steady_clock::now() + kLockInterval))
    lease = services_.locks.tryLease(locationDbId, request_.backupSetUUID);
  TRY(job_.opShouldContinue());
  if (services_.recordsInUse.containsAnyOf(locationDbId, request_.backupSetUUID))
    return fail(errorDomain_, -1, "The backup set is in use by a restore.");

  message_ = words_.doing;
  StorageLocation location = request_.storageLocation;
  const auto slfs = TRY(StorageLocationFS::open(location, services_.storage, &job_));
  return work(slfs);
}

}  // namespace kiv
