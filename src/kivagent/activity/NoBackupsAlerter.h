#pragma once

#include <functional>
#include <thread>
#include <vector>

#include "kivagent/activity/KivServerDelegate.h"

namespace kiv {

// Tells clients once a day of each plan that has had no complete backup for longer than it allows. The first check
// comes half a minute after the start.
class NoBackupsAlerter final {
 public:
  // Called on the alerter's own thread, for which the destructor waits.
  using ActiveBackupPlans = std::function<Result<std::vector<BackupPlan>>()>;
  NoBackupsAlerter(ActiveBackupPlans activeBackupPlans, KivServerDelegate& delegate);

  static void checkForNoBackups(const std::vector<BackupPlan>& plans, KivServerDelegate& delegate);

 private:
  std::jthread thread_;
};

}  // namespace kiv
