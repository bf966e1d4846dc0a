/*
 * Checks thinning in three ways. Two tables give exact results, one for dates alone and one for
 * records with different faults. The last test plays through long schedules, thins after each
 * backup as the agent would, and checks a property instead: an hour, day, week or month that is
 * recent enough and had a backup still has a record. There, what one call of keep drops is gone
 * for the next, which single calls can't show.
 */
#include "kivagent/upkeep/Retention.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <set>

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "model/BackupPlanSchedule.h"
#include "model/Calendar.h"
#include "model/TestTimeZone.h"

namespace kiv {
namespace {

using namespace std::chrono;

// Retention takes whole seconds, so the parsed date is rounded down to them.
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
  // Two cases traced: with 2 hours and 2 days at 12:30, hours reach back to 10:00 and days go on
  // from there to midnight of the 15th and of the 14th. So 09:50 stays as the newest before 10:00,
  // 23:59 as the newest of the 14th, and the 13th is out of range. With 2 weeks and 1 month on May
  // 8, weeks reach back to April 28 and keep May 3. The month pass looks at that range again and
  // finds April 30, the newest of its month.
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
      {"those still to come",
       {},
       "2024-05-15 12:30",
       0min,
       {"2024-05-15 12:50", "2024-05-15 12:40", "2024-05-15 12:10"},
       {"2024-05-15 12:50", "2024-05-15 12:40", "2024-05-15 12:10"}},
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
      {"each hour holds its start, and not its end",
       {.hours = 2},
       "2024-05-15 12:00",
       0min,
       {"2024-05-15 12:00", "2024-05-15 11:00", "2024-05-15 10:00", "2024-05-15 09:00"},
       {"2024-05-15 12:00", "2024-05-15 11:00", "2024-05-15 10:00"}},
      {"the last one of April, though its week has a later one",
       {.weeks = 2, .months = 1},
       "2024-05-08 12:30",
       0min,
       {"2024-05-08 12:10", "2024-05-03 08:00", "2024-04-30 08:00", "2024-04-29 08:00"},
       {"2024-05-08 12:10", "2024-05-03 08:00", "2024-04-30 08:00"}},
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
  // An empty list has no newest or oldest record, so keep must return before it asks for them.
  EXPECT_TRUE(Retention().keep({}, date("2024-05-15 12:30"), 0s).empty());
}

TEST(Retention, NoBetterRecordGoesBecauseOfAWorseOne) {
  using Record = Retention::Record;
  // A default record is complete, whole and without errors, so each of these names just what is
  // wrong with it.
  const Record good{}, incomplete{.isComplete = false}, notWhole{.isWhole = false}, withErrors{.hasErrors = true};
  const Record neither{.isComplete = false, .isWhole = false};
  struct Case {
    const char* what;
    Retention retention;
    std::vector<Record> records;  // two a day
    std::vector<bool> kept;
  };
  // In the case of each kind, the pass over all records keeps index 0, the whole ones start at 1,
  // the complete ones at 2, those that are both at 3, and the newest without errors is 4. With 3
  // days, all records give 0, 2 and 4, and the complete ones give 0, 3 and 4. Index 6 is from the
  // 12th, a day too old.
  const std::vector<Case> cases = {
      {"none is better", {}, {good, good, incomplete}, {true, false, false}},
      {"all are as bad", {}, {incomplete, incomplete, incomplete}, {true, false, false}},
      {"the newest complete one", {}, {incomplete, incomplete, good, good}, {true, false, true, false}},
      {"the newest whole one", {}, {notWhole, notWhole, incomplete, incomplete}, {true, false, true, false}},
      {"the newest of each kind",
       {},
       {neither, incomplete, notWhole, withErrors, good, good},
       {true, true, true, true, true, false}},
      {"errors are no reason to keep more than one",
       {},
       {withErrors, withErrors, notWhole, good},
       {true, false, false, true}},
      {"in each range",
       {.days = 3},
       {good, good, incomplete, good, good, incomplete, good},
       {true, false, true, true, true, false, false}},
  };
  for (const Case& each : cases) {
    std::vector<Record> records = each.records;
    // The records are 12 hours apart, at 20:00 and 08:00. All of them are older than 21:00, the
    // top of the hour at 21:30, so none stays for being recent.
    for (size_t i = 0; i < records.size(); ++i) records[i].created = date("2024-05-15 20:00") - hours(12 * i);
    EXPECT_EQ(each.retention.keepRecords(records, date("2024-05-15 21:30"), 0s), each.kept) << each.what;
  }
}

// The records are thinned after each run, and what one thinning leaves must do for all that come later.
TEST(Retention, LeavesOneOfEachTimeWhateverTheSchedule) {
  ZoLog::shared().setZoLogLevel(1);  // formatting dates would take most of the time
  // The fixed seed makes each run draw the same numbers, so that a failure can be repeated.
  std::mt19937 random(1);
  const auto anyOf = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
  struct Schedule {
    const char* type;
    days length;
  };
  // The rarer the backups, the longer the time: 3000 days are more than the 60 months that the
  // largest retention below can ask for.
  for (const auto& [type, length] : {Schedule{"Hourly", days(100)}, {"Daily", days(800)}, {"Weekly", days(3000)}}) {
    for (int minute = 0; minute < 60; ++minute) {
      // Berlin changes its offset with summer time, and the other zone is 5:30 ahead of UTC, so
      // that local hours don't begin where those of UTC do.
      const TestTimeZone zone(anyOf(TestTimeZone::kBerlin, "IST-5:30"));
      const auto hour = anyOf(0, 1, 2, 3, 12, 22, 23);
      const BackupPlan plan{.scheduleJSON = {{"type", type},
                                             {"daysOfWeek", {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"}},
                                             {"dayOfWeek", anyOf("Sun", "Mon", "Sat")},
                                             {"minutesAfterHour", minute},
                                             {"timeOfDay", fmt::format("{:02}:{:02}", hour, minute)}}};
      // Counts of 0 and 1 leave units out or make them short, so that a larger unit has to go on
      // from many different places.
      const Retention retention =
          anyOf(Retention{24, 30, 52, 60}, Retention{anyOf(0, 1, 24), anyOf(0, 1, 7), anyOf(0, 1, 8), anyOf(0, 1, 12)});
      std::vector<sys_seconds> backups, records;  // the records that are left, newest first
      sys_seconds time = date("2023-01-27 12:00");
      seconds utcOffset{};
      for (const sys_seconds end = time + length + days(random() % 40); time < end;) {
        // The search starts a second after the last time, or it could find that one again and the
        // loop would stand still.
        time = floor<seconds>(*BackupPlanSchedule::nextScheduledBackupDate(plan, time + 1s, time + 1s));
        if (random() % 8 == 0) continue;                          // the computer was off
        // The delay is just under two and a half hours at most, enough to move a backup into
        // another hour, or over midnight into another day, week or month.
        if (random() % 4 == 0) time += seconds(random() % 9000);  // started late, or ran for long
        // Taken anew for each backup, as it may have changed since the one before.
        utcOffset = Calendar::localTime(time).time_since_epoch() - time.time_since_epoch();
        backups.push_back(time);
        // Time only moves forward, so putting each record at the front keeps the order that
        // Retention needs.
        records.insert(records.begin(), time);
        const auto kept = retention.keep(records, time, utcOffset);
        size_t i = 0;
        // The predicate is given a date and not its index, so i counts along. It is captured by
        // reference, so that copies of the predicate share it.
        std::erase_if(records, [&](sys_seconds) { return !kept[i++]; });
      }

      // Units are numbered in sequence. With a count of 24 and hour 1000 as the current one,
      // backups up to hour 976 may be gone, while those of hours 977 to 1000 need a record. A
      // count of 0 asks for nothing. If the last runs were skipped, time has still moved on, which
      // asks for less. A failed assertion leaves this lambda but not the test.
      const auto expectOneOfEach = [&](std::string_view unit, int64_t count, auto numberOf) {
        std::set<int64_t> left;
        for (const sys_seconds record : records) left.insert(numberOf(record));
        for (const sys_seconds backup : backups)
          ASSERT_TRUE(numberOf(backup) <= numberOf(time) - count || left.contains(numberOf(backup)))
              << unit << " of " << textFromDate(backup, "yyyy-MM-dd HH:mm:ss") << ", " << plan.scheduleJSON;
      };
      // Hours are numbered in local time and the larger units in UTC, as keep divides them.
      expectOneOfEach("hour", retention.hours,
                      [&](auto date) { return floor<hours>(date + utcOffset).time_since_epoch() / hours(1); });
      expectOneOfEach("day", retention.days, [](auto date) { return floor<days>(date).time_since_epoch() / days(1); });
      // The system clock's epoch, 1970-01-01, was a Thursday, so whole weeks since then begin on
      // Thursdays. Taking off 3 days first makes the number change on Sundays: January 4 becomes
      // January 1 and is the first day of week 0.
      expectOneOfEach("week", retention.weeks,
                      [](auto date) { return floor<weeks>(date - days(3)).time_since_epoch() / weeks(1); });
      expectOneOfEach("month", retention.months, [](auto date) {
        const year_month_day day(floor<days>(date));
        // Months count on across years: December 2023 is 24288 and January 2024 is 24289.
        return int(day.year()) * 12 + int(unsigned(day.month()));
      });
    }
  }
}

}  // namespace
}  // namespace kiv
