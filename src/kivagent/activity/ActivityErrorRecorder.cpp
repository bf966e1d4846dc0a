/*
 * Completes reported errors and queues them under a mutex; storeRecorded() later empties the queue
 * and inserts outside the lock. Errors with kEDEADLK are instead folded into one counted row for
 * each backup folder. finalizeAggregates() moves those rows into the queue at the end and has them
 * stored.
 */
#include "kivagent/activity/ActivityErrorRecorder.h"

#include <utility>

#include "core/base/ZoLog.h"

namespace kiv {

void ActivityErrorRecorder::recordError(const Error& error, ActivityError item) {
  item.errorDomain = error.domain();
  item.errorCode = error.code();
  item.errorMessage = error.description();
  item.severity =
      ActivityErrorClassifier::severityForErrorDomain(error.domain(), error.code(), !item.backupFolderUUID.has_value());
  item.createdDate = now();

  const std::lock_guard lock(mutex_);
  if (!error.isErrorWithDomain(kPosixErrorDomain, posix::kEDEADLK)) {
    recorded_.push_back(std::move(item));
    return;
  }
  item.errorMessage = "Cloud file contents not present on disk";
  item.pathIsDirectory = false;
  const auto [found, isFirst] = missingContents_.try_emplace(item.backupFolderUUID, item);
  // The row of the first error stays, with its path; later ones only raise its count.
  if (!isFirst) ++found->second.aggregatedCount;
}

void ActivityErrorRecorder::storeRecorded() {
  std::unique_lock lock(mutex_);
  const auto errors = std::exchange(recorded_, {});
  lock.unlock();
  if (errors.empty()) return;
  if (const auto stored = store_.insertActivityErrors(errors, activityUUID_); !stored)
    LOG_ERROR("failed to insert activity_errors rows: {}", stored.error());
}

void ActivityErrorRecorder::finalizeAggregates() {
  {
    // Must be released before storeRecorded(), which locks the same mutex: one thread can't lock a
    // std::mutex twice.
    const std::lock_guard lock(mutex_);
    for (auto& [folder, error] : std::exchange(missingContents_, {})) recorded_.push_back(std::move(error));
  }
  storeRecorded();
}

}  // namespace kiv
