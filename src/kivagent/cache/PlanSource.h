#pragma once

#include <vector>

#include "core/base/Result.h"
#include "model/BackupPlan.h"
#include "model/StorageLocation.h"

namespace kiv {

// What the agent's database has of plans and storage locations. Any thread; does not wait for the main queue.
class PlanSource {
 public:
  virtual ~PlanSource() = default;
  virtual Result<std::vector<BackupPlan>> activeBackupPlans() = 0;
  virtual Result<std::vector<BackupPlan>> allBackupPlans() = 0;  // one per backup set, the active one if there is one
  virtual Result<std::vector<StorageLocation>> allStorageLocations() = 0;  // also the deleted ones
};

}  // namespace kiv
