#include "kivagent/activity/NoBackupsAlerter.h"

#include <ctime>

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"
#include "model/BackupPlanSchedule.h"

namespace kiv {

NoBackupsAlerter::NoBackupsAlerter(ActiveBackupPlans activeBackupPlans, KivServerDelegate& delegate)
    : thread_([activeBackupPlans = std::move(activeBackupPlans), &delegate](std::stop_token stop) {
        // Days are measured from the computer's start, not by its clock. When a wrong clock is set right, backups
        // become due at once, and they need time to run before anybody is alerted.
        constexpr int64_t kDay = 86'400;
        int64_t last = -kDay;
        while (sleepUntil(stop, std::chrono::steady_clock::now() + std::chrono::seconds(30))) {
          timespec current{};
          ::clock_gettime(CLOCK_BOOTTIME, &current);
          if (current.tv_sec < last + kDay) continue;
          if (!delegate.hasClients()) continue;  // nobody would hear of it, perhaps for days
          if (const auto plans = activeBackupPlans())
            checkForNoBackups(*plans, delegate);
          else
            LOG_ERROR("error checking for no backups: {}", plans.error());
          last = current.tv_sec;
        }
      }) {}

void NoBackupsAlerter::checkForNoBackups(const std::vector<BackupPlan>& plans, KivServerDelegate& delegate) {
  for (const BackupPlan& plan : plans) {
    const auto since = plan.lastBackedUp ? plan.lastBackedUp : plan.creationDate;
    if (!plan.noBackupsAlertDays || !since) continue;
    const double elapsedDays = (secondsSince1970(now()) - secondsSince1970(*since)) / 86'400;
    if (elapsedDays <= static_cast<double>(*plan.noBackupsAlertDays)) continue;
    // Between the days of a weekly or monthly plan no backup is missing.
    const auto next = BackupPlanSchedule::nextScheduledBackupDate(plan, since, *since);
    if (next && *next + std::chrono::days(1) > now()) continue;
    const auto count = static_cast<int64_t>(elapsedDays);
    LOG_INFO("notifying listeners: backup plan {} ({}): no complete backup for {} days", plan.name.value_or(""),
             plan.planUUID, count);
    delegate.kivServerBackupPlanNoBackupsForDays(plan, count);
  }
}

}  // namespace kiv
