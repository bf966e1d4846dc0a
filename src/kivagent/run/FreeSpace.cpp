#include "kivagent/run/FreeSpace.h"

#include "core/base/ZoLog.h"
namespace kiv {

static const Error kNotEnough(RunControl::errorDomain, -1, "Not enough free space available at storage location");

bool FreeSpace::isEnoughFor(BackupRunnerFolder& folder) {
  if (!hasRunOut_) {
    // Only one thread asks at a time; the others go on with the last answer.
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (lock && std::chrono::steady_clock::now() >= nextCheck_) check();
  }
  if (!hasRunOut_) return true;

  const std::lock_guard lock(mutex_);
  if (toldFolders_.insert(&folder).second)
    folder.addBackupRecordError({.errorMessage = kNotEnough.description(),
                                 .severity = ActivityErrorClassifier::kHigh,
                                 .errorDomain = kNotEnough.domain(),
                                 .errorCode = kNotEnough.code()});
  return false;
}

void FreeSpace::check() {
  const auto free = slfs_.freeBytesAtRelativePath(relativePath_);
  nextCheck_ = std::chrono::steady_clock::now() + kInterval;
  if (!free) {
    run_.log.writeLine(
        fmt::format("Unable to determine free space at {}: {}", relativePath_, free.error().description()));
  } else if (*free < kLeast) {
    LOG_ERROR("not enough free space: {} bytes available", *free);
    hasRunOut_ = true;
    run_.errors.errorOccurred(kNotEnough);
  }
}

}  // namespace kiv
