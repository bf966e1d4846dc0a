#include "kivagent/run/PauseRules.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

TEST(PauseRules, KnowTheWindowOfTheDay) {
  const struct {
    std::string from, to, time;
    bool isPaused;
  } cases[] = {
      {"22:00", "6:30", "23:15", true},  {"22:00", "6:30", "6:29", true}, {"22:00", "6:30", "6:30", false},
      {"22:00", "6:30", "21:59", false}, {"9:00", "17:00", "9:00", true}, {"9:00", "17:00", "17:00", false},
      {"9:00", "9:00", "9:00", false},   {"9", "17:00", "12:00", false},  {"9:00", "17:00:00", "12:00", false},
  };
  for (const auto& expected : cases) {
    BackupPlan plan;
    plan.scheduleJSON = {{"pauseDuringWindow", true}, {"pauseFrom", expected.from}, {"pauseTo", expected.to}};
    tm local{.tm_min = std::stoi(expected.time.substr(expected.time.find(':') + 1)),
             .tm_hour = std::stoi(expected.time),
             .tm_mday = 14,
             .tm_mon = 5,
             .tm_year = 125,
             .tm_isdst = -1};
    const Date time = dateFromSeconds(static_cast<double>(::mktime(&local)));
    EXPECT_EQ(PauseRules(plan).pauseReason(time, {}, false).has_value(), expected.isPaused)
        << expected.from << " to " << expected.to << " at " << expected.time;
  }
}

TEST(PauseRules, ObeyTheUserFirst) {
  BackupPlan plan;
  plan.pauseOnBattery = true;
  const PauseRules rules(plan);
  const Date time = dateFromSeconds(1'700'000'000);
  EXPECT_TRUE(rules.pauseReason(time, time, true)->starts_with("Paused until "));
  EXPECT_EQ(rules.pauseReason(time + std::chrono::seconds(1), time, true), "Paused while on battery power");
  EXPECT_EQ(rules.pauseReason(time, {}, false), std::nullopt);
}

}  // namespace
}  // namespace kiv
