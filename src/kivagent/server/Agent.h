#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kivagent/restore/RestoreJobManager.h"
#include "kivagent/run/BackupRunner.h"

namespace kiv {

class KivServer;

// The jobs of the agent: which backups run, which are due, and what happens when one ends. On the main queue, but for
// what says otherwise.
class Agent final : public RunServices, public JobHost, private VolumeManagerListener {
 public:
  explicit Agent(KivServer& server);
  ~Agent() override;

  // Does nothing while the plan runs already. Failures are only logged: whoever asked follows the activities.
  void runBackupPlan(const BackupPlan& plan, RunRequest::Mode mode = RunRequest::kBackup, bool restarting = false);
  void stopBackup(const BackupPlan& plan, const std::string& reason = "Stop was requested");
  void backupPlanWasModified(const BackupPlan& plan);
  void pauseAllBackupsUntil(std::optional<Date> date);  // nothing: resume
  std::optional<Date> resumeDate() const { return resumeDate_; }
  void checkBackupSchedules();
  void stopAllJobs(const std::string& reason);  // without waiting for their end

  // Any thread. Stores what the job says of itself, and tells clients.
  void activityDidChange(const Activity& activity) override;
  void markAllFilesAsModified();
  bool isBackupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) const;
  RestoreJobManager restores;

 private:
  std::optional<Date> resumeDate_;
};

}  // namespace kiv
