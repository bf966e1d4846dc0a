#pragma once

#include <optional>

#include "model/BackupPlan.h"

namespace kiv::BackupPlanSchedule {

// When the plan should next be backed up; its times are local. A date that has passed means now, no date that the plan
// has no schedule. Counts from the end of the last session; before the first one, from the plan's creation.
std::optional<Date> nextScheduledBackupDate(const BackupPlan& plan, std::optional<Date> lastSessionEndDate, Date now);

// Fails, and says why, if the schedule would never run, or not when it was meant to.
Result<> check(const Json& schedule);

}  // namespace kiv::BackupPlanSchedule
