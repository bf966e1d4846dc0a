#pragma once

#include <cstdint>
#include <thread>
#include <vector>

#include "core/base/Result.h"
#include "model/BackupPlan.h"

namespace kiv {

// Called on the alerter's own thread, for which the end of the alerter waits.
class NoBackupsAlerterHost {
 public:
  virtual ~NoBackupsAlerterHost() = default;
  virtual Result<std::vector<BackupPlan>> activeBackupPlans() = 0;
  virtual void notifyListenersNoBackups(const BackupPlan& plan, int64_t days) = 0;
};

// Tells once a day of each plan that has had no complete backup for longer than it allows. The first check comes half a
// minute after the start.
class NoBackupsAlerter final {
 public:
  explicit NoBackupsAlerter(NoBackupsAlerterHost& host);

  static void checkForNoBackups(NoBackupsAlerterHost& host);

 private:
  std::jthread thread_;
};

}  // namespace kiv
