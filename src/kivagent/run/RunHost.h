#pragma once

#include <functional>

#include "backupset/format/BackupRecord.h"
#include "core/http/DataTransferDelegate.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"

namespace kiv {

// Whoever started a run. The run's threads call this, and must not be held up.
class RunHost {
 public:
  virtual ~RunHost() = default;
  virtual void activityChanged(const Activity& activity) = 0;
  // The last call. The run may be destroyed now, but not by this thread: it belongs to the run.
  virtual void runFinished(bool restartRequested) = 0;
};

// What runs ask of the rest of the agent. Any thread.
class RunServices {
 public:
  virtual ~RunServices() = default;

  // Reads the plan again, changes it and saves it, so that no other change is lost. Restarts no run, and a deleted plan
  // stays deleted. Answers the saved plan.
  virtual Result<BackupPlan> changeBackupPlan(int64_t planDbId, const std::function<void(BackupPlan&)>& change) = 0;

  // For a plan that has taken over a version-5 set: gives the plan the set's folders, and the set its fixed files. The
  // run must have the lease of the set. Answers the saved plan.
  virtual Result<BackupPlan> addKiv5Buckets(int64_t /*planDbId*/, OpDelegate&) {
    return fail("RunServicesErrorDomain", -1, "Backups of version 5 can't be taken over here");
  }

  // The name of the Wi-Fi network, which the system may withhold from the agent: what clients told lately.
  virtual std::optional<std::string> cachedWiFiSSID() { return {}; }

  // Whether this computer is managed through the maker's services.
  virtual bool isCentrallyManaged() { return false; }
  // Sends the newest readable record of each folder, and the set's size. Error 401: the computer was removed from the
  // subscription.
  virtual Result<> uploadKivPremiumStats(const BackupPlan&, uint64_t /*totalStoredSize*/,
                                         const std::vector<std::shared_ptr<const BackupRecord>>&, OpDelegate&) {
    return {};
  }
  // For plans whose reports go through the online service.
  virtual Result<> sendActivityEmail(const std::string& /*htmlBody*/, const std::string& /*subject*/,
                                     const std::string& /*planUUID*/) {
    return fail("RunServicesErrorDomain", -1, "There is no online service");
  }
  // The statistics don't say which computer they are of: whoever sends them adds that.
  virtual Result<> saveBackupPlanStats(Json /*stats*/, OpDelegate&) { return {}; }

  // Requests so far, of all runs, to storage that charges for each.
  virtual uint64_t countOfStorageRequests() { return 0; }
};

}  // namespace kiv
