#include "kivagent/settings/PowerEvents.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/WakeAlarm.h"

namespace kiv {
namespace {

// Seconds until each timer of this process that wakes the computer, as the kernel tells.
std::vector<int64_t> alarms() {
  std::vector<int64_t> seconds;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fdinfo")) {
    std::ifstream info(file.path());
    bool isAlarm = false;
    for (std::string line; std::getline(info, line);) {
      if (line == "clockid: " + std::to_string(CLOCK_REALTIME_ALARM)) isAlarm = true;
      if (isAlarm && line.starts_with("it_value: (")) seconds.push_back(std::stoll(line.substr(11)));
    }
  }
  return seconds;
}

BackupPlan hourlyPlan(int64_t planDbId, const char* type = "Hourly") {
  BackupPlan plan;
  plan.planDbId = planDbId;
  plan.scheduleJSON = {{"type", type}, {"daysOfWeek", {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"}}};
  return plan;
}

TEST(PowerEventsTest, OneForEachPlanAtItsNextDate) {
  if (!*WakeAlarm::at(now())) GTEST_SKIP() << "no right to wake the computer";
  const auto withinTheHour = testing::AllOf(testing::Ge(0), testing::Le(3600));
  {
    PowerEvents events;
    for (int time = 0; time < 2; ++time)
      for (const int64_t planDbId : {1, 2}) ASSERT_TRUE(events.scheduleNextPowerEvent(hourlyPlan(planDbId), now()));
    EXPECT_THAT(alarms(), testing::ElementsAre(withinTheHour, withinTheHour));

    events.cancelPowerEvent(hourlyPlan(1));
    EXPECT_EQ(alarms().size(), 1u);
    ASSERT_TRUE(events.scheduleNextPowerEvent(hourlyPlan(2, "Manual"), now()));
    EXPECT_THAT(alarms(), testing::IsEmpty());
    // Due already.
    ASSERT_TRUE(events.scheduleNextPowerEvent(hourlyPlan(2), now() - std::chrono::hours(5)));
    EXPECT_THAT(alarms(), testing::IsEmpty());
    ASSERT_TRUE(events.scheduleNextPowerEvent(hourlyPlan(2), now()));
  }
  EXPECT_THAT(alarms(), testing::IsEmpty());
}

}  // namespace
}  // namespace kiv
