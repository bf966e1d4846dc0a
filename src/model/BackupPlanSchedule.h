#pragma once

#include <optional>

#include "model/BackupPlan.h"

namespace kiv::BackupPlanSchedule {

// When the plan should next be backed up, in local time. A date that has passed means now; none, that the plan has no
// schedule. Counts from the end of the last session, or from the plan's creation before the first.
std::optional<Date> nextScheduledBackupDate(const BackupPlan& plan, std::optional<Date> lastSessionEndDate, Date now);

// An error that says what a schedule lacks which would never run, or not when it was meant to.
Result<> check(const Json& schedule);

}  // namespace kiv::BackupPlanSchedule
