#include "kivagent/run/FreeSpace.h"

#include <algorithm>

#include "core/base/ZoLog.h"

namespace kiv {

const Error FreeSpace::kNotEnough(RunControl::errorDomain, -1, "Not enough free space available at storage location");

bool FreeSpace::isEnough() {
  // Only one thread asks at a time; the others go on with the last answer.
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (lock && !hasRunOut_ &&
      (run_.progress.bytesUploaded >= uploadedAtNextCheck_ || std::chrono::steady_clock::now() >= nextCheck_))
    check();
  return !hasRunOut_;
}

void FreeSpace::check() {
  const uint64_t uploaded = run_.progress.bytesUploaded;
  const auto free = slfs_.freeBytesAtRelativePath(relativePath_);
  nextCheck_ = std::chrono::steady_clock::now() + kInterval;
  uploadedAtNextCheck_ = UINT64_MAX;
  if (!free) {
    run_.log.writeLine(
        fmt::format("Unable to determine free space at {}: {}", relativePath_, free.error().description()));
  } else if (*free < kLeast) {
    LOG_ERROR("not enough free space: {} bytes available", *free);
    hasRunOut_ = true;
    run_.errors.errorOccurred(kNotEnough);
  } else {
    // An SFTP server names a number only when it is all but full.
    const bool isUnlimited = *free >= static_cast<uint64_t>(INT64_MAX);
    uploadedAtNextCheck_ = uploaded + (isUnlimited ? kLeast / 100 : std::max(*free - kLeast, kLeast / 100));
  }
}

}  // namespace kiv
