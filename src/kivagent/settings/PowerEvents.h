#pragma once

#include <map>

#include "core/io/Descriptor.h"
#include "model/BackupPlan.h"

namespace kiv {

// Wakes the computer from sleep for scheduled backups, at most once for each plan. The events end with this object.
class PowerEvents final {
 public:
  // Replaces the plan's event by one at its next scheduled backup, if that lies ahead. Succeeds without one where the
  // agent can't wake the computer.
  Result<> scheduleNextPowerEvent(const BackupPlan& plan, std::optional<Date> lastSessionEndDate);
  void cancelPowerEvent(const BackupPlan& plan);

 private:
  std::map<int64_t, Descriptor> alarmsByPlanDbId_;
};

}  // namespace kiv
