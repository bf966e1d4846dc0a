#include "kivagent/activity/NoBackupsAlerter.h"

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"

namespace kiv {

NoBackupsAlerter::NoBackupsAlerter(NoBackupsAlerterHost& host)
    : thread_([&host](std::stop_token stop) {
        Date last;
        while (sleepUntil(stop, std::chrono::steady_clock::now() + std::chrono::seconds(30))) {
          const Date current = now();
          // A clock that was set back doesn't put the next check off.
          if (last <= current && current < last + std::chrono::days(1)) continue;
          checkForNoBackups(host);
          last = current;
        }
      }) {}

void NoBackupsAlerter::checkForNoBackups(NoBackupsAlerterHost& host) {
  const auto plans = host.activeBackupPlans();
  if (!plans) {
    LOG_ERROR("error checking for no backups: {}", plans.error());
    return;
  }
  for (const BackupPlan& plan : *plans) {
    const auto since = plan.lastBackedUp ? plan.lastBackedUp : plan.creationDate;
    if (!plan.noBackupsAlertDays || !since) continue;
    const double elapsedDays = (secondsSince1970(now()) - secondsSince1970(*since)) / 86'400;
    if (elapsedDays <= static_cast<double>(*plan.noBackupsAlertDays)) continue;
    const auto count = static_cast<int64_t>(elapsedDays);
    LOG_INFO("notifying listeners: backup plan {} ({}): no complete backup for {} days", plan.name.value_or(""),
             plan.planUUID, count);
    host.notifyListenersNoBackups(plan, count);
  }
}

}  // namespace kiv
