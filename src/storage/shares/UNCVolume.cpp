#include "storage/shares/UNCVolume.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

#include "core/base/Text.h"
#include "core/io/Files.h"
#include "core/io/SystemCall.h"
#include "platform/MountTable.h"
#include "storage/local/LocalItemFS.h"

namespace kiv {

UNCVolume::~UNCVolume() {
  if (isMountPoint(mountPoint_).value_or(false)) unmount(false);
}

Result<> UNCVolume::checkMounted() const {
  if (TRY(isMountPoint(mountPoint_))) return {};
  return fail(errorDomain, code::kNotMounted, uncPath_ + " is not mounted");
}

// --- Use ---

Result<> UNCVolume::beginUse(const NetworkShare& share) {
  const std::lock_guard lock(mutex_);
  share_ = share;
  TRY(mount());
  ++userCount_;
  return {};
}

void UNCVolume::endUse() {
  lastUse_ = Clock::now();
  --userCount_;
}

void UNCVolume::unmountIfIdleFor(std::chrono::nanoseconds time) {
  const std::lock_guard lock(mutex_);
  if (userCount_ > 0 || Clock::now() - lastUse_.load() < time || !isMountPoint(mountPoint_).value_or(false)) return;
  LOG_DEBUG("UNC volume {} is idle; disconnecting", uncPath_);
  unmount(false);
}

// --- Connection ---

bool UNCVolume::isLostConnection(const Error& error) const {
  if (error.code() == code::kNotMounted) return true;
  const bool isPosix = error.domain() == kPosixErrorDomain;
  using namespace posix;
  // EINVAL is not among these: it is the answer to names that the server can't have.
  constexpr int64_t kLost[] = {kEIO, kENXIO, kEBADF, kEPIPE, kENETDOWN, kECONNRESET, kENOTCONN, kETIMEDOUT, kEHOSTDOWN};
  if (isPosix && std::ranges::count(kLost, error.code())) return true;
  return (isPosix || error.isNotFound()) && !isMountPoint(mountPoint_).value_or(true);
}

// Succeeds when the step should be tried again.
Result<> UNCVolume::reconnectAfter(const Error& error, int attempt, uint64_t generation) {
  if (!isLostConnection(error)) return fail(error);
  Error reason = error;
  if (attempt <= 2) {
    const std::lock_guard lock(mutex_);
    if (generation != mountGeneration_) return {};  // another thread has reconnected
    LOG_INFO("UNC: {}: connection lost ({}), {}", uncPath_, error,
             attempt == 1 ? "reconnecting and retrying" : "forcing remount");
    // The kernel may still take a dead connection for a good one.
    if (attempt == 2) unmount(true);
    const auto mounted = mount();
    if (mounted) return {};
    reason = mounted.error();
  }
  return fail(Error(errorDomain, code::kConnectionLost, "lost connection to " + uncPath_)
                  .with("NSUnderlyingError", std::make_shared<const Error>(std::move(reason))));
}

Result<> UNCVolume::mount() {
  if (TRY(isMountPoint(mountPoint_))) return {};
  TRY(ensureDirectoryExists(mountPoint_));
  const std::string above = stringByDeletingLastPathComponent(mountPoint_);
  if (::chmod(above.c_str(), 0700) != 0) return callFailed("chmod", above, "failed to close " + above + " to others");
  LOG_INFO("UNC: mounting {} at {}", uncPath_, mountPoint_);
  if (auto mounted = mounter_.mount(share_, mountPoint_); !mounted) {
    LOG_INFO("UNC: failed to mount {} at {}: {}", uncPath_, mountPoint_, mounted.error());
    ::rmdir(mountPoint_.c_str());
    return mounted;
  }
  ++mountGeneration_;
  return {};
}

void UNCVolume::unmount(bool force) {
  LOG_INFO("UNC: unmounting {} from {}", uncPath_, mountPoint_);
  if (const auto unmounted = ShareMounter::unmount(mountPoint_, force); !unmounted)
    LOG_ERROR("UNC: {}", unmounted.error());
  ::rmdir(mountPoint_.c_str());  // fails if the share is still mounted
}

}  // namespace kiv
