#include "kivagent/settings/PowerEvents.h"

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "model/BackupPlanSchedule.h"
#include "platform/WakeAlarm.h"

namespace kiv {

Result<> PowerEvents::scheduleNextPowerEvent(const BackupPlan& plan, std::optional<Date> lastSessionEndDate) {
  cancelPowerEvent(plan);
  const int64_t planDbId = plan.planDbId.value_or(0);
  const Date current = now();
  const auto date = BackupPlanSchedule::nextScheduledBackupDate(plan, lastSessionEndDate, current);
  if (!date || *date <= current) return {};
  auto alarm = WakeAlarm::at(*date);
  if (!alarm) {
    LOG_ERROR("error scheduling power event for backup {}: {}", planDbId, alarm.error());
    return fail("BackupPlanErrorDomain", alarm.error().code(), "failed to schedule power event");
  }
  if (!*alarm) return {};
  LOG_DEBUG("scheduled auto-wake event for backup {} at {}", planDbId, textFromDate(*date, "yyyy-MM-dd HH:mm:ss"));
  alarmsByPlanDbId_[planDbId] = *std::move(alarm);
  return {};
}

void PowerEvents::cancelPowerEvent(const BackupPlan& plan) {
  if (alarmsByPlanDbId_.erase(plan.planDbId.value_or(0)))
    LOG_DEBUG("canceled power event for backup {}", plan.planDbId.value_or(0));
}

}  // namespace kiv
