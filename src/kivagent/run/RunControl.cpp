#include "kivagent/run/RunControl.h"

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"

namespace kiv {

void RunControl::stop(const std::string& reason) {
  LOG_INFO("stop requested; reason={}", reason);
  {
    const std::lock_guard lock(mutex_);
    if (!isFinal_) stopReason_ = reason;
  }
  stop_.request_stop();
}

void RunControl::stopForGood(const std::string& reason) {
  {
    const std::lock_guard lock(mutex_);
    if (!isFinal_.exchange(true)) stopReason_ = reason;
  }
  stop(reason);
}

void RunControl::giveUp(const std::string& reason, Cause cause) {
  LOG_INFO("can't go on; reason={}", reason);
  {
    const std::lock_guard lock(mutex_);
    if (!stopReason_) {
      stopReason_ = reason;
      hasFailed_ = cause == Cause::lasting;
    }
  }
  stop_.request_stop();
}

void RunControl::restart() {
  restartRequested_ = true;
  stop(std::string(kRestarting));
}

std::optional<std::string> RunControl::stopReason() const {
  const std::lock_guard lock(mutex_);
  return stopReason_;
}

void RunControl::setPauseReason(std::optional<std::string> reason) {
  const std::lock_guard lock(mutex_);
  if (reason && !isPaused_) LOG_INFO("paused: {}", *reason);
  if (!reason && isPaused_) LOG_INFO("resuming from pause");
  isPaused_ = reason.has_value();
  pauseReason_ = std::move(reason);
  if (!isPaused_) resumed_.notify_all();
}

std::optional<std::string> RunControl::pauseReason() const {
  const std::lock_guard lock(mutex_);
  return pauseReason_;
}

bool RunControl::wait(std::chrono::nanoseconds time) const {
  return sleepUntil(stopToken(), std::chrono::steady_clock::now() + time);
}

bool RunControl::waitWhilePaused(const std::stop_token& stop) const {
  if (isPaused_) {
    std::unique_lock lock(mutex_);
    resumed_.wait(lock, stop, [this] { return !isPaused_; });
  }
  return !stop.stop_requested();
}

Result<> RunControl::opShouldContinue() {
  if (!stopRequested() && check_)
    if (const auto checked = check_(); !checked) giveUp(checked.error().description());
  if (stopRequested()) return fail(errorDomain, code::kStopped, stopReason().value_or(""));
  return {};
}

}  // namespace kiv
