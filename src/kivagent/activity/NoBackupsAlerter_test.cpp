#include "kivagent/activity/NoBackupsAlerter.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>

#include "core/base/DateFormats.h"

namespace kiv {
namespace {

struct Clients final : KivServerDelegate {
  bool hasClients() const override { return true; }
  void push(std::string_view, Json message) override { told[message["backupPlan"]["planUUID"]] = message["days"]; }
  std::map<std::string, int64_t> told;
};

TEST(NoBackupsAlerter, TellsOfPlansWithoutRecentBackup) {
  Clients clients;
  std::vector<BackupPlan> plans;
  const auto add = [&](std::string uuid, std::optional<int64_t> alertDays, double created,
                       std::optional<double> backedUp) {
    const auto daysAgo = [](double days) { return addDays(now(), -days); };
    BackupPlan plan;
    plan.planUUID = std::move(uuid);
    plan.noBackupsAlertDays = alertDays;
    plan.creationDate = daysAgo(created);
    if (backedUp) plan.lastBackedUp = daysAgo(*backedUp);
    plans.push_back(plan);
  };
  add("late", 5, 100, 5.5);
  add("recent", 5, 100, 4.9);
  add("never", 5, 6.1, {});
  add("new", 5, 1, {});
  add("unasked", {}, 100, {});
  add("patient", 1'000'000'000, 100, {});
  add("hourly", 5, 100, 6);
  plans.back().scheduleJSON = {{"type", "Hourly"}, {"daysOfWeek", {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"}}};
  add("daily", 5, 100, 6);
  plans.back().scheduleJSON = {{"type", "Daily"}, {"timeOfDay", "12:00"}};
  for (const int days : {6, 9}) {  // the next one is due tomorrow, or was the day before yesterday
    add(fmt::format("weekly {}", days), 5, 100, days);
    plans.back().scheduleJSON = {{"type", "Weekly"}, {"dayOfWeek", textFromDate(*plans.back().lastBackedUp, "EEE")}};
  }
  NoBackupsAlerter::checkForNoBackups(plans, clients);
  EXPECT_EQ(clients.told,
            (std::map<std::string, int64_t>{{"late", 5}, {"never", 6}, {"hourly", 6}, {"daily", 6}, {"weekly 9", 9}}));

  const NoBackupsAlerter endsWhileItWaits([&] { return plans; }, clients);
}

}  // namespace
}  // namespace kiv
