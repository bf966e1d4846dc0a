#include "kivagent/upkeep/Retention.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

using namespace std::chrono;

sys_seconds date(std::string_view text) {
  return floor<seconds>(dateFromText(text, "yyyy-MM-dd HH:mm").value());
}

TEST(Retention, KeepsTheNewestOfEachRange) {
  // 2024-05-15 is a Wednesday.
  struct Case {
    const char* what;
    Retention retention;
    const char* asOf;
    minutes utcOffset;
    std::vector<const char*> dates, kept;
  };
  const std::vector<Case> cases = {
      {"since the top of the hour, and no ranges",
       {-1, 0, 0, 0},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:20", "2024-05-15 12:00", "2024-05-15 11:59"},
       {"2024-05-15 12:20", "2024-05-15 12:00"}},
      {"the newest, however old",
       {},
       "2024-05-15 12:30",
       0min,
       {"2020-01-02 12:00", "2020-01-01 12:00"},
       {"2020-01-02 12:00"}},
      {"of those still to come only the newest",
       {},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:50", "2024-05-15 12:40", "2024-05-15 12:10"},
       {"2024-05-15 12:50", "2024-05-15 12:10"}},
      {"the top of the hour is that of local time",
       {},
       "2024-05-15 12:40",
       5h + 30min,
       {"2024-05-15 12:35", "2024-05-15 12:31", "2024-05-15 12:29"},
       {"2024-05-15 12:35", "2024-05-15 12:31"}},
      {"hours",
       {.hours = 2},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:10", "2024-05-15 11:50", "2024-05-15 11:10", "2024-05-15 10:20", "2024-05-15 09:50"},
       {"2024-05-15 12:10", "2024-05-15 11:50", "2024-05-15 10:20"}},
      {"days begin where hours end, at midnight",
       {.hours = 2, .days = 2},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:10", "2024-05-15 09:50", "2024-05-15 08:00", "2024-05-14 23:59", "2024-05-14 08:00",
        "2024-05-13 08:00"},
       {"2024-05-15 12:10", "2024-05-15 09:50", "2024-05-14 23:59"}},
      {"weeks begin on Sunday",
       {.days = 1, .weeks = 2},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:10", "2024-05-14 08:00", "2024-05-13 08:00", "2024-05-11 08:00", "2024-05-04 08:00"},
       {"2024-05-15 12:10", "2024-05-14 08:00", "2024-05-11 08:00"}},
      {"a week that begins now is the one before",
       {.weeks = 1},
       "2024-05-12 00:30",
       0min,
       {"2024-05-12 00:10", "2024-05-11 08:00", "2024-05-06 08:00", "2024-05-04 08:00"},
       {"2024-05-12 00:10", "2024-05-11 08:00"}},
      {"months of every length",
       {.days = 1, .months = 3},
       "2024-03-31 12:30",
       0min,
       {"2024-03-31 12:10", "2024-03-30 08:00", "2024-03-01 08:00", "2024-02-29 08:00", "2024-02-01 08:00",
        "2024-01-31 08:00", "2023-12-31 08:00"},
       {"2024-03-31 12:10", "2024-03-30 08:00", "2024-02-29 08:00", "2024-01-31 08:00"}},
      {"a range doesn't fall back to an older record",
       {.hours = 1, .days = 1},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:10", "2024-05-15 11:00", "2024-05-15 08:00"},
       {"2024-05-15 12:10", "2024-05-15 11:00"}},
      {"more ranges than there are dates",
       {.months = INT64_MAX},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:10", "1970-01-01 00:00"},
       {"2024-05-15 12:10", "1970-01-01 00:00"}},
  };
  for (const Case& each : cases) {
    std::vector<sys_seconds> dates;
    for (const char* text : each.dates) dates.push_back(date(text));
    const auto kept = each.retention.keep(dates, date(each.asOf), each.utcOffset);
    std::vector<const char*> keptDates;
    for (size_t i = 0; i < kept.size(); ++i)
      if (kept[i]) keptDates.push_back(each.dates[i]);
    EXPECT_EQ(keptDates, each.kept) << each.what;
  }
  EXPECT_TRUE(Retention().keep({}, date("2024-05-15 12:30"), 0s).empty());
}

// Thinning is done after every backup. What one leaves must be enough for all that come later.
TEST(Retention, KeepsUpOverYears) {
  const Retention retention{.hours = 24, .days = 30, .weeks = 12, .months = 24};
  ZoLog::shared().setZoLogLevel(1);  // formatting dates would take most of the time
  std::mt19937 random(1);
  std::vector<sys_seconds> records;  // newest first
  const sys_seconds start = date("2020-02-29 23:50"), end = start + days(3 * 365);
  for (sys_seconds time = start; time < end; time += minutes(20 + random() % 80)) {
    records.insert(records.begin(), time);
    const auto kept = retention.keep(records, time, 1h);
    size_t i = 0;
    std::erase_if(records, [&](sys_seconds) { return !kept[i++]; });
    ASSERT_LE(records.size(), 24 + 30 + 12 + 24 + 6);
  }
  const auto expectRecords = [&](int count, days step, days atMostApart) {
    for (int i = 0; i < count; ++i) {
      const sys_seconds wanted = records.front() - i * step;
      EXPECT_TRUE(std::ranges::any_of(
          records, [&](sys_seconds record) { return record <= wanted && record > wanted - atMostApart; }))
          << i << " steps of " << step.count() << " days back";
    }
  };
  expectRecords(30, days(1), days(2));
  expectRecords(16, days(7), days(14));
  expectRecords(24, days(31), days(62));
}

}  // namespace
}  // namespace kiv
