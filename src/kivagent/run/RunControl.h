#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "core/base/OpDelegate.h"

namespace kiv {

// Whether a run goes on: it can be stopped for good, and paused. Handed to every long operation as its OpDelegate.
// Any thread.
class RunControl final : public OpDelegate {
 public:
  static constexpr std::string_view errorDomain = "BackupRunnerErrorDomain";
  static constexpr std::string_view kRestarting = "Restarting";  // the reason of a restart

  // One more check for opShouldContinue(), whose error stops the run. To be set before the run starts.
  void setCheck(std::function<Result<>()> check) { check_ = std::move(check); }

  // The backup is still due. A later reason replaces an earlier one.
  void stop(const std::string& reason);
  // By the user. No restart undoes this, and the reason stays.
  void stopForGood(const std::string& reason);
  void restart();  // the run stops, and is to be started again

  // What keeps a run from going on. A passing cause, such as a disk, a network or a storage location that is away, may
  // be gone at the next try, so the backup is still due. A new try would meet a lasting one, too, so the backup counts
  // as done.
  enum class Cause { passing, lasting };
  // Stops the run. One that is stopped already keeps its reason: if that is the end of the agent, the next agent starts
  // the run again.
  void giveUp(const std::string& reason, Cause cause = Cause::passing);
  bool stopRequested() const { return stop_.stop_requested(); }
  std::stop_token stopToken() const { return stop_.get_token(); }
  std::optional<std::string> stopReason() const;
  bool restartRequested() const { return restartRequested_ && !isFinal_; }
  // True if the run was stopped before its end, and neither by the user nor by a lasting error: a new try may succeed.
  bool isBrokenOff() const { return stopRequested() && !isFinal_ && !hasFailed_; }

  void setPauseReason(std::optional<std::string> reason);  // absent: not paused
  bool isPaused() const { return isPaused_; }
  std::optional<std::string> pauseReason() const;

  // A stop ends the wait. False as soon as the run is stopped.
  bool wait(std::chrono::nanoseconds time) const;
  // Returns when the run isn't paused any more, or false as soon as this stop is requested.
  bool waitWhilePaused(const std::stop_token& stop) const;

  Result<> opShouldContinue() override;

 private:
  std::function<Result<>()> check_;
  std::stop_source stop_;
  std::atomic<bool> restartRequested_ = false, isFinal_ = false, hasFailed_ = false, isPaused_ = false;
  mutable std::mutex mutex_;  // guards the reasons
  mutable std::condition_variable_any resumed_;
  std::optional<std::string> stopReason_, pauseReason_;
};

}  // namespace kiv
