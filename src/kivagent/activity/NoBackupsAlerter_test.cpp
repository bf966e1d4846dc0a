#include "kivagent/activity/NoBackupsAlerter.h"

#include <gtest/gtest.h>

#include <map>

namespace kiv {
namespace {

struct Host : NoBackupsAlerterHost {
  Result<std::vector<BackupPlan>> activeBackupPlans() override { return plans; }
  void notifyListenersNoBackups(const BackupPlan& plan, int64_t days) override { told[plan.planUUID] = days; }
  std::vector<BackupPlan> plans;
  std::map<std::string, int64_t> told;
};

TEST(NoBackupsAlerter, TellsOfPlansWithoutRecentBackup) {
  Host host;
  const auto add = [&](std::string uuid, std::optional<int64_t> alertDays, double created,
                       std::optional<double> backedUp) {
    const auto daysAgo = [](double days) { return dateFromSeconds(secondsSince1970(now()) - days * 86'400); };
    BackupPlan plan;
    plan.planUUID = std::move(uuid);
    plan.noBackupsAlertDays = alertDays;
    plan.creationDate = daysAgo(created);
    if (backedUp) plan.lastBackedUp = daysAgo(*backedUp);
    host.plans.push_back(plan);
  };
  add("late", 5, 100, 5.5);
  add("recent", 5, 100, 4.9);
  add("never", 5, 6.1, {});
  add("new", 5, 1, {});
  add("unasked", {}, 100, {});
  add("patient", 1'000'000'000, 100, {});
  NoBackupsAlerter::checkForNoBackups(host);
  EXPECT_EQ(host.told, (std::map<std::string, int64_t>{{"late", 5}, {"never", 6}}));

  const NoBackupsAlerter endsWhileItWaits(host);
}

}  // namespace
}  // namespace kiv
