#include "model/Calendar.h"

#include <gtest/gtest.h>

#include "model/TestTimeZone.h"

namespace kiv {
namespace {

using namespace std::chrono;

TEST(Calendar, HasOneAnswerForEveryLocalTime) {
  const TestTimeZone zone(TestTimeZone::kBerlin);
  struct {
    local_days day;
    minutes time;
    sys_seconds expected;
  } const cases[] = {
      // Clocks go forward from 2:00 to 3:00.
      {local_days(2024y / March / 31), 1h + 59min, sys_days(2024y / March / 31) + 59min},
      {local_days(2024y / March / 31), 2h + 30min, sys_days(2024y / March / 31) + 1h + 30min},
      {local_days(2024y / March / 31), 3h, sys_days(2024y / March / 31) + 1h},
      // Clocks go back from 3:00 to 2:00.
      {local_days(2024y / October / 27), 1h + 59min, sys_days(2024y / October / 26) + 23h + 59min},
      {local_days(2024y / October / 27), 2h + 30min, sys_days(2024y / October / 27) + 30min},
      {local_days(2024y / October / 27), 3h, sys_days(2024y / October / 27) + 2h},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Calendar::date(c.day + c.time), c.expected) << c.day.time_since_epoch().count() << " " << c.time.count();
  }
  EXPECT_EQ(Calendar::localTime(sys_days(2024y / October / 27) + 90min), local_days(2024y / October / 27) + 150min);
}

TEST(Calendar, FollowsAChangedTimeZone) {
  const sys_seconds noon = sys_days(2024y / July / 1) + 12h;
  for (const auto& [rule, hour] : {std::pair("UTC0", 12h), {TestTimeZone::kBerlin, 14h}, {"EST5", 7h}}) {
    const TestTimeZone zone(rule);
    EXPECT_EQ(Calendar::localTime(noon), local_days(2024y / July / 1) + hour) << rule;
  }
}

TEST(Calendar, ReadsTimesOfDayAndWeekdays) {
  const std::pair<Json, minutes> times[] = {{"08:30", 510min}, {" 8:5x", 485min}, {"7", 427min},   {"", 0min},
                                            {nullptr, 0min},   {"a:b", 0min},     {"1:2:3", 63min}};
  for (const auto& [text, expected] : times) EXPECT_EQ(Calendar::timeOfDay({{"t", text}}, "t"), expected) << text;
  EXPECT_EQ(Calendar::weekdays({{"d", {"Mon", "Sat", "Mon", "Friday"}}}, "d"), std::bitset<7>("1000011"));
  EXPECT_TRUE(Calendar::weekdays(Json::object(), "d").none());
}

}  // namespace
}  // namespace kiv
