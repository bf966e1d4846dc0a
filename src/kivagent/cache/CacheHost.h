#pragma once

#include <vector>

#include "core/base/Result.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

// What cleaning and measuring the cache takes to know of the agent. Any thread; answers without waiting for the main
// queue.
class CacheHost {
 public:
  virtual ~CacheHost() = default;
  virtual Result<std::vector<BackupPlan>> allBackupPlans() = 0;  // one per backup set, the active one if there is one
  virtual Result<std::vector<StorageLocation>> allStorageLocations() = 0;  // also the deleted ones
  virtual bool restoresUnfinished() = 0;
  virtual bool backupRunning(int64_t storageLocationDbId, const std::string& backupSetUUID) = 0;
};

}  // namespace kiv
