#pragma once

#include <optional>

#include "model/BackupPlan.h"

namespace kiv::BackupPlanSchedule {

// When the plan should next be backed up, after its last session's end or, before the first session, its creation. If
// the date has passed, the plan is due now. Absent for a plan without a schedule. Times of day are local.
std::optional<Date> nextScheduledBackupDate(const BackupPlan& plan, std::optional<Date> lastSessionEndDate, Date now);

// Fails, and says why, if the schedule would never run, or not when it was meant to.
Result<> check(const Json& schedule);

}  // namespace kiv::BackupPlanSchedule
