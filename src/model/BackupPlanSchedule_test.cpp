#include "model/BackupPlanSchedule.h"

#include <gmock/gmock.h>

#include <set>

#include "core/base/DateFormats.h"
#include "core/base/Result.h"
#include "model/Calendar.h"
#include "model/TestTimeZone.h"

namespace kiv {
namespace {

constexpr auto kPattern = "yyyy-MM-dd HH:mm";

Date date(std::string_view text) {
  return dateFromText(text, kPattern).value();
}

std::string next(const char* schedule, std::string_view now, std::string_view lastEnd) {
  BackupPlan plan;
  plan.scheduleJSON = json::parse(schedule).value();
  const auto result = BackupPlanSchedule::nextScheduledBackupDate(plan, date(lastEnd), date(now));
  return result ? textFromDate(*result, kPattern) : "none";
}

#define ALL_DAYS R"("daysOfWeek":["Mon","Tue","Wed","Thu","Fri","Sat","Sun"])"

// 2024-05-14 is a Tuesday.
TEST(BackupPlanSchedule, GivesTheNextDate) {
  const TestTimeZone zone("UTC0");
  struct {
    const char *schedule, *now, *lastEnd, *expected;
  } const cases[] = {
      {R"({"type":"Manual",)" ALL_DAYS "}", "2024-05-14 10:40", "2024-05-14 09:50", "none"},
      {R"({})", "2024-05-14 10:40", "2024-05-14 09:50", "none"},

      {R"({"type":"Hourly","minutesAfterHour":15,)" ALL_DAYS "}", "2024-05-14 10:40", "2024-05-14 09:50",
       "2024-05-14 10:15"},
      {R"({"type":"Hourly","everyHours":1,"minutesAfterHour":15,)" ALL_DAYS "}", "2024-05-14 10:40", "2024-05-14 10:20",
       "2024-05-14 11:15"},
      {R"({"type":"Hourly","everyHours":0,)" ALL_DAYS "}", "2024-05-14 10:40", "2024-05-14 10:20", "2024-05-14 11:00"},
      {R"({"type":"Hourly","everyHours":4,)" ALL_DAYS "}", "2024-05-14 10:40", "2024-05-14 10:20", "2024-05-14 12:00"},
      {R"({"type":"Hourly"})", "2024-05-14 10:40", "2024-05-14 10:20", "none"},
      {R"({"type":"Hourly","daysOfWeek":["Monday"]})", "2024-05-14 10:40", "2024-05-14 10:20", "2024-05-19 00:00"},
      // Periods that never begin on an allowed day.
      {R"({"type":"Hourly","everyHours":168,"daysOfWeek":["Thu"]})", "2024-05-14 10:40", "2024-05-14 10:20",
       "2024-05-23 00:00"},

      {R"({"type":"Daily","timeOfDay":"02:30"})", "2024-05-14 10:00", "2024-05-14 03:00", "2024-05-15 02:30"},
      {R"({"type":"Daily","timeOfDay":"02:30","daysOfWeek":["Sat","Sun"]})", "2024-05-14 10:00", "2024-05-14 03:00",
       "2024-05-18 02:30"},
      {R"({"type":"Daily","timeOfDay":"02:30"})", "2024-05-14 10:00", "2024-05-11 01:00", "2024-05-14 02:30"},

      {R"({"type":"Weekly","dayOfWeek":"Fri","timeOfDay":"18:00"})", "2024-05-17 19:00", "2024-05-03 18:30",
       "2024-05-10 18:00"},
      {R"({"type":"Weekly","dayOfWeek":"Fri","timeOfDay":"18:00"})", "2024-05-17 10:00", "2024-05-16 10:00",
       "2024-05-17 18:00"},
      // A missed backup is made up now, if this is a day for backups.
      {R"({"type":"Daily","timeOfDay":"21:30"})", "2024-05-14 08:00", "2024-05-12 21:31", "2024-05-13 21:30"},
      {R"({"type":"Daily","timeOfDay":"21:30","daysOfWeek":["Mon","Wed"]})", "2024-05-14 08:00", "2024-05-12 21:31",
       "2024-05-15 21:30"},
      {R"({"type":"Daily","timeOfDay":"21:30","daysOfWeek":["Tue"]})", "2024-05-14 08:00", "2024-05-06 12:00",
       "2024-05-07 21:30"},

      // The last backup ended in the second in which it was due.
      {R"({"type":"Weekly","dayOfWeek":"Fri","timeOfDay":"18:00"})", "2024-05-17 18:00", "2024-05-17 18:00",
       "2024-05-24 18:00"},
      {R"({"type":"Weekly","dayOfWeek":"Tue","timeOfDay":"18:00"})", "1999-05-17 18:00", "1999-05-17 18:00",
       "1999-05-18 18:00"},
  };
  for (const auto& c : cases) EXPECT_EQ(next(c.schedule, c.now, c.lastEnd), c.expected) << c.schedule << " " << c.now;
}

TEST(BackupPlanSchedule, RefusesWhatWouldNotRunAsMeant) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"type":"Manual"})", ""},
      {R"({"type":"Hourly",)" ALL_DAYS "}", ""},
      {R"({"type":"Daily","timeOfDay":"21:30"})", ""},
      {R"({"type":"Weekly","dayOfWeek":"Fri","timeOfDay":"18:00"})", ""},
      {R"({})", "\"type\" is"},
      {R"({"type":"daily"})", "\"type\" is \"daily\""},
      {R"({"type":"Hourly"})", "\"daysOfWeek\" is missing"},
      {R"({"type":"Daily","timeOfDay":"9pm"})", "\"timeOfDay\" is \"9pm\""},
      {R"({"type":"Daily","timeOfDay":"24:30"})", "\"timeOfDay\" is \"24:30\""},
      {R"({"type":"Daily","daysOfWeek":["Monday"]})", "\"Monday\" is no day"},
      {R"({"type":"Weekly"})", "dayOfWeek"},
  };
  for (const auto& [schedule, what] : cases) {
    const auto checked = BackupPlanSchedule::check(json::parse(schedule).value());
    EXPECT_EQ(checked.has_value(), !*what) << schedule;
    EXPECT_THAT(checked ? "" : checked.error().description(), testing::HasSubstr(what));
  }
}

TEST(BackupPlanSchedule, KeepsLocalTimeAcrossClockChanges) {
  const TestTimeZone zone(TestTimeZone::kBerlin);
  const auto weekly = R"({"type":"Weekly","dayOfWeek":"Wed","timeOfDay":"18:00"})";
  EXPECT_EQ(next(weekly, "2024-03-28 00:00", "2024-03-20 18:00"), "2024-03-27 17:00");
  EXPECT_EQ(next(weekly, "2024-03-28 00:00", "2024-03-27 18:00"), "2024-04-03 16:00");
  const auto daily = R"({"type":"Daily","timeOfDay":"02:30"})";
  EXPECT_EQ(next(daily, "2024-03-31 00:00", "2024-03-30 12:00"), "2024-03-31 01:30");
  EXPECT_EQ(next(daily, "2024-10-27 12:00", "2024-10-26 12:00"), "2024-10-27 00:30");
}

// One backup a day, at its time: however long a run takes, and although its end is stored in whole seconds.
TEST(BackupPlanSchedule, IsFollowedOnceEachTime) {
  using namespace std::chrono;
  const TestTimeZone zone(TestTimeZone::kBerlin);
  for (const char* timeOfDay : {"00:00", "00:10", "02:30", "21:30", "23:59"})
    for (const auto duration : {milliseconds(0), milliseconds(800), milliseconds(400'000)}) {
      BackupPlan plan;
      plan.scheduleJSON = {{"type", "Daily"}, {"timeOfDay", timeOfDay}};
      plan.creationDate = date("2024-01-01 12:00");
      std::optional<Date> lastEnd;
      std::set<local_days> backedUp;
      int count = 0;
      for (Date now = *plan.creationDate; now < date("2025-01-01 12:00");) {
        const Date due = BackupPlanSchedule::nextScheduledBackupDate(plan, lastEnd, now).value();
        if (due > now) {
          now = due;
          continue;
        }
        EXPECT_LT(now - due, seconds(1));
        ++count;
        backedUp.insert(floor<days>(Calendar::localTime(floor<seconds>(now))));
        lastEnd = floor<seconds>(now + duration);
        now += duration + milliseconds(1);
      }
      EXPECT_EQ(count, 366) << timeOfDay;
      EXPECT_EQ(backedUp.size(), 366u) << timeOfDay;
    }
}

// Runs the plan whenever it is due, for two years.
TEST(BackupPlanSchedule, KeepsToItsWeeks) {
  const TestTimeZone zone("UTC0");
  BackupPlan plan;
  plan.scheduleJSON = {{"type", "Weekly"}, {"dayOfWeek", "Wed"}, {"timeOfDay", "18:00"}, {"everyWeeks", 2}};
  const auto day = std::chrono::days(1);
  Date lastEnd = date("2024-01-04 00:00"), previous;
  for (Date now = lastEnd; now < date("2026-01-01 00:00"); now += day) {
    const Date due = BackupPlanSchedule::nextScheduledBackupDate(plan, lastEnd, now).value();
    if (due > now) continue;
    if (previous != Date()) {
      EXPECT_EQ(due - previous, 14 * day) << textFromDate(due, kPattern);
    }
    previous = due;
    lastEnd = now;
  }
  EXPECT_GT(previous, date("2025-12-01 00:00"));
}

TEST(BackupPlanSchedule, EndsWhateverTheNumbers) {
  for (const char* type : {"Hourly", "Daily", "Weekly"})
    for (const Json& number :
         {Json(INT64_MAX), Json(INT64_MIN), Json(-1), Json(1e300), Json("9999999999:-99999999999999")})
      for (const double created : {-1e300, 0.0, 1e300}) {
        BackupPlan plan;
        plan.creationDate = dateFromSeconds(created);
        plan.scheduleJSON = {{"type", type},         {"everyHours", number}, {"minutesAfterHour", number},
                             {"everyWeeks", number}, {"timeOfDay", number},  {"daysOfWeek", {"Wed"}},
                             {"dayOfWeek", number}};
        EXPECT_TRUE(BackupPlanSchedule::nextScheduledBackupDate(plan, {}, date("2024-05-14 10:00")))
            << plan.scheduleJSON;
      }
}

}  // namespace
}  // namespace kiv
