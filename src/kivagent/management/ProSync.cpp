/*
 * Runs exchange cycles one after another on a single thread until a stop is requested. Callers and
 * thread share three counters under the mutex: a caller sets wanted_ to the cycle after the one
 * begun last, the thread raises begun_ and ended_, and changed_ wakes whoever waits.
 */
#include "kivagent/management/ProSync.h"

#include <algorithm>

#include "core/base/ZoLog.h"
#include "kivagent/store/SyncMarks.h"

namespace kiv {

Result<> ProSync::start() {
  const std::lock_guard lock(mutex_);
  if (isRunning_) return {};
  if (stop_.stopRequested()) return fail(SyncCycle::errorDomain, -1, "The agent is ending");
  TRY(server_.settings.setSyncNeeded());
  TRY(setSyncNeededOnAllBackupPlansAndStorageLocations(server_.database));
  TRY(clearSyncNeededOnActivities(server_.database));
  // Set before the thread exists, so that a caller can wait for a cycle as soon as this returns; a
  // failure above leaves it false for another try.
  isRunning_ = true;
  thread_ = std::jthread([this] { run(); });
  return {};
}

bool ProSync::stop(std::chrono::nanoseconds limit) {
  stop_.requestStop();
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, limit, [this] { return !isRunning_; });
}

Result<> ProSync::waitForNextCycle() {
  std::unique_lock lock(mutex_);
  // A cycle under way may have missed what the caller just changed, so it doesn't count: with
  // begun_ at 4 and ended_ at 3, this waits for cycle 5.
  const uint64_t next = wanted_ = begun_ + 1;
  changed_.notify_all();
  changed_.wait(lock, [&] { return ended_ >= next || !isRunning_; });
  if (ended_ < next) return fail(SyncCycle::errorDomain, -1, "The synchronisation with the management service ended");
  return lastResult_;
}

void ProSync::beginNextCycle() {
  const std::lock_guard lock(mutex_);
  wanted_ = begun_ + 1;
  changed_.notify_all();
}

void ProSync::run() {
  std::string lastFailure;
  while (!stop_.stopRequested()) {
    {
      const std::lock_guard lock(mutex_);
      ++begun_;
    }
    const auto result = cycle_.run(stop_);
    const std::string failure = result ? "" : result.error().description();
    if (result)
      LOG_DEBUG("sync complete");
    else if (failure == lastFailure || stop_.stopRequested())
      LOG_DEBUG("sync failed: {}", failure);  // perhaps for days, every few seconds
    else
      LOG_ERROR("sync failed: {}", failure);
    lastFailure = failure;
    {
      const std::lock_guard lock(mutex_);
      ended_ = begun_;
      lastResult_ = result;
    }
    changed_.notify_all();
    // The first cycle only gets the keys with which the second one sends all that the service must know.
    if (begun_ > 1) pause();
  }
  const std::lock_guard lock(mutex_);
  isRunning_ = false;
  changed_.notify_all();
}

void ProSync::pause() {
  const std::chrono::seconds time(static_cast<int64_t>(std::clamp(cycle_.updateInterval(), 5.0, 86'400.0)));
  std::unique_lock lock(mutex_);
  // A request made during cycle 4 has set wanted_ to 5, so this returns at once although the
  // notification came before the wait.
  changed_.wait_for(lock, stop_.stopToken(), time, [this] { return wanted_ > begun_; });
}

}  // namespace kiv
