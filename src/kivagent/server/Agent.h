#pragma once

#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "core/base/DispatchTimer.h"
#include "kivagent/activity/JobHost.h"
#include "kivagent/activity/JobManager.h"
#include "kivagent/run/BackupRunner.h"
#include "kivagent/settings/PowerEvents.h"

namespace kiv {

class KivServer;

// Starts the agent's jobs when they are due, and stores and tells clients what the jobs report. Lives on the main
// queue, unless a comment says otherwise. Destroyed after the queue has stopped, and waits for its jobs then.
class Agent final : public JobHost, private VolumeManagerListener {
 public:
  static constexpr std::string_view kIsEnding = "Agent is ending";  // the reason with which stop() stops its jobs

  explicit Agent(KivServer& server);
  ~Agent() override;

  void start();  // no backup starts before
  void stop();   // stops all jobs; the next agent starts unfinished backups anew
  bool isIdle() const;

  // Does nothing while the plan is running. If that run is being stopped, the new one follows it. A failure is also
  // logged and told to clients.
  Result<> runBackupPlan(const BackupPlan& plan, RunRequest::Mode mode = RunRequest::kBackup,
                         RunRequest::Occasion occasion = RunRequest::kFirstTry);
  // Stops the plan's run for good, even if it was to start anew, and the thinning of the plan's records.
  void stopBackup(const BackupPlan& plan, const std::string& reason = "Stop was requested");
  void backupPlanWasModified(const BackupPlan& plan);
  void pauseAllBackupsUntil(std::optional<Date> date);  // nothing: resume
  std::optional<Date> resumeDate() const { return resumeDate_; }
  void checkBackupSchedules();
  // The next start by the plan's schedule, or nothing if the schedule has none.
  std::optional<Date> nextStart(const BackupPlan& plan, std::optional<Date> lastSessionEndDate) const;
  void stopAllJobs(const std::string& reason);  // without waiting for their end

  // The public members below may be used on any thread.
  void activityDidChange(const Activity& activity) override;  // stores it and tells clients
  Result<> insertActivityErrors(const std::vector<ActivityError>& errors, const std::string& activityUUID) override;
  bool isBackupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) const;

  JobManager restores;
  JobManager backupSetJobs;  // deletion, recovery, upload, download and thinning

 private:
  struct Running;

  Running* find(const BackupPlan& plan) const;
  std::optional<Activity> latestActivity(const BackupPlan& plan) const;
  bool wasBrokenOffToday(const BackupPlan& plan) const;
  bool isKnownToBeDue(const BackupPlan& plan) const;
  void runFinished(Running& running, const Activity& last, bool restartRequested);
  void store(Activity activity);
  void storeRow(const Activity& activity);
  void storeLastBackedUp(int64_t planDbId, Date date);
  bool startsWithVolume(const BackupPlan& plan, const Volume& volume);
  void watchClocks();

  void volumeManagerVolumeDidMount(const Volume& volume) override;
  void volumeManagerVolumeDidChange(const Volume&, const Volume&) override {}
  void volumeManagerVolumeWillOrDidUnmount(const Volume& volume) override;

  // Differences between the clocks. They change when the computer sleeps, or when the date or the time zone is set.
  struct Clocks {
    double asleep = 0, wall = 0;  // seconds
    int64_t zone = 0;
    static Clocks read();
  };

  KivServer& server_;
  std::atomic<bool> isRunning_ = false;  // between start() and stop()
  std::optional<Date> resumeDate_;
  std::optional<DispatchTimer> scheduleTimer_;
  PowerEvents powerEvents_;                  // until the schedules are checked the next time
  std::map<int64_t, Date> scheduledStarts_;  // by plan: when the schedule last started it
  Clocks clocks_;

  mutable std::mutex mutex_;                  // guards the runs
  std::list<std::unique_ptr<Running>> runs_;  // changed on the main queue only
};

}  // namespace kiv
