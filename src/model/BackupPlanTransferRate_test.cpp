#include "model/BackupPlanTransferRate.h"

#include <gtest/gtest.h>

#include "core/base/DateFormats.h"
#include "model/TestTimeZone.h"

namespace kiv {
namespace {

constexpr auto kPattern = "yyyy-MM-dd HH:mm";

// 2024-05-15 is a Wednesday.
TEST(BackupPlanTransferRate, FollowsTheWindow) {
  const TestTimeZone zone("UTC0");
  struct {
    const char *start, *end, *now;
    bool limited;
    const char* nextChange;
  } const cases[] = {
      {"08:00", "17:00", "2024-05-15 08:00", false, "2024-05-15 17:00"},
      {"08:00", "17:00", "2024-05-15 12:00", true, "2024-05-15 17:00"},
      {"08:00", "17:00", "2024-05-15 17:00", true, "2024-05-16 08:00"},
      {"08:00", "17:00", "2024-05-15 17:01", false, "2024-05-16 08:00"},
      {"22:00", "06:00", "2024-05-15 23:00", true, "2024-05-16 06:00"},
      {"22:00", "06:00", "2024-05-15 05:00", true, "2024-05-15 06:00"},
      {"22:00", "06:00", "2024-05-15 12:00", false, "2024-05-15 22:00"},
      {"22:00", "06:00", "2024-05-16 05:00", false, "2024-05-16 06:00"},
      {"09:00", "09:00", "2024-05-15 12:00", false, "2024-05-16 09:00"},
  };
  for (const auto& c : cases) {
    Json json = {{"enabled", true}, {"scheduleType", "Scheduled"}, {"startTimeOfDay", c.start}, {"endTimeOfDay", c.end},
                 {"maxKBPS", 100},  {"daysOfWeek", {"Wed"}}};
    const Date now = dateFromText(c.now, kPattern).value();
    EXPECT_EQ(BackupPlanTransferRate::currentThrottle(json, now), (HTTPThrottle{c.limited ? 2 : 0, 100}))
        << c.start << " " << c.now;
    EXPECT_EQ(textFromDate(BackupPlanTransferRate::earliestNextThrottleChange(json, now).value(), kPattern),
              c.nextChange)
        << c.start << " " << c.now;
    json.erase("scheduleType");
    EXPECT_EQ(BackupPlanTransferRate::currentThrottle(json, now), (HTTPThrottle{c.limited ? 2 : 0, 100})) << "no type";
  }
}

TEST(BackupPlanTransferRate, NeverChangesWithoutAWindow) {
  const Json off = {{"enabled", false}, {"maxKBPS", 100}}, always = {{"enabled", 1}, {"scheduleType", "Always"}};
  EXPECT_EQ(BackupPlanTransferRate::currentThrottle({{"maxKBPS", 100}}, now()), (HTTPThrottle{2, 100}));
  EXPECT_EQ(BackupPlanTransferRate::currentThrottle(off, now()), (HTTPThrottle{0, 100}));
  EXPECT_EQ(BackupPlanTransferRate::currentThrottle(always, now()), (HTTPThrottle{2, 0}));
  EXPECT_FALSE(BackupPlanTransferRate::earliestNextThrottleChange(off, now()));
  EXPECT_FALSE(BackupPlanTransferRate::earliestNextThrottleChange(always, now()));
}

}  // namespace
}  // namespace kiv
