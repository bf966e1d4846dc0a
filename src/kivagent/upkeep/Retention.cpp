/*
 * Decides which backup records survive a thinning, with one flag for each entry of a list that
 * runs from the newest back. keep looks at dates alone: it marks those since the top of the hour,
 * then goes through hours, days, weeks and months, each unit going on from where the one before it
 * stopped. keepRecords calls keep for all records and again for the better ones among them, and
 * joins the answers, so that a further pass can add records but not drop any.
 */
#include "kivagent/upkeep/Retention.h"

#include <algorithm>
#include <string_view>

#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

using namespace std::chrono;

struct Unit {
  std::string_view adjective, name;
  int64_t count;
  sys_seconds (*startOf)(sys_seconds date, seconds utcOffset);
};

// An offset may hold part of an hour. With 5:30, 12:40 UTC is 18:10 local time, which goes down to
// 18:00, or 12:30 UTC.
sys_seconds startOfHour(sys_seconds date, seconds utcOffset) {
  return floor<hours>(date + utcOffset) - utcOffset;
}
sys_seconds startOfDay(sys_seconds date, seconds) {
  return floor<days>(date);
}
sys_seconds startOfWeek(sys_seconds date, seconds) {
  const auto day = floor<days>(date);
  // The difference of two weekdays is 0 to 6 days, so this never goes forward: Wednesday
  // 2024-05-15 goes back 3 days to the 12th.
  return day - (weekday(day) - Sunday);
}
sys_seconds startOfMonth(sys_seconds date, seconds) {
  const year_month_day day(floor<days>(date));
  return sys_days(day.year() / day.month() / 1);
}

}  // namespace

std::vector<bool> Retention::keep(std::span<const sys_seconds> newestFirst, sys_seconds asOf, seconds utcOffset) const {
  std::vector<bool> kept(newestFirst.size());
  if (kept.empty()) return kept;
  const sys_seconds topOfHour = startOfHour(asOf, utcOffset);
  size_t count = 0;
  while (count < kept.size() && newestFirst[count] >= topOfHour) kept[count++] = true;
  LOG_INFO("keeping all backup records since the top of the hour ({}): {} backup record{}", localText(topOfHour), count,
           plural(count));
  // This holds even if nothing is as new as the top of the hour. The loop below starts at index 1
  // and counts on it.
  kept.front() = true;

  const sys_seconds oldest = newestFirst.back();
  sys_seconds start = topOfHour;
  for (const Unit& unit :
       {Unit{"hourly", "hour", hours, startOfHour}, Unit{"daily", "day", days, startOfDay},
        Unit{"weekly", "week", weeks, startOfWeek}, Unit{"monthly", "month", months, startOfMonth}}) {
    LOG_INFO("retaining {} backup records for {} {}(s)", unit.adjective, unit.count, unit.name);
    if (unit.count < 1) continue;
    const sys_seconds end = start;
    // One second before a start lies in the unit before: two hours from 12:00 lead to 11:00 and
    // then 10:00. A day after that leads from 09:59:59 to midnight, so the first step may cover
    // part of a unit. A huge count ends at the oldest record.
    for (int64_t i = 0; i < unit.count && start > oldest; ++i) start = unit.startOf(start - seconds(1), utcOffset);
    // This includes the range of the smaller units: the newest record of a week that ends in another month doesn't
    // stand for the month in which that week began. The newest record before that range stays, too.
    size_t found = 0;
    for (size_t i = 1; i < kept.size() && newestFirst[i] >= start; ++i) {
      const sys_seconds record = newestFirst[i], next = newestFirst[i - 1];
      const bool isNewest =
          unit.startOf(record, utcOffset) != unit.startOf(next, utcOffset) || (record < end && next >= end);
      if (!isNewest || kept[i]) continue;
      LOG_DETAIL("{}: keeping backup record {}", unit.adjective, localText(record));
      kept[i] = true;
      ++found;
    }
    LOG_INFO("keeping {} {} backup record(s) between {} and {}", found, unit.adjective, localText(start),
             localText(end));
  }
  return kept;
}

std::vector<bool> Retention::keepRecords(std::span<const Record> newestFirst, sys_seconds asOf,
                                         seconds utcOffset) const {
  std::vector<sys_seconds> dates;
  for (const Record& record : newestFirst) dates.push_back(record.created);
  std::vector<bool> kept = keep(dates, asOf, utcOffset);

  const auto keepSomeOfTheBetter = [&](auto isBetter) {
    std::vector<size_t> indexes;
    std::vector<sys_seconds> betterDates;
    for (size_t i = 0; i < dates.size(); ++i) {
      if (!isBetter(newestFirst[i])) continue;
      indexes.push_back(i);
      betterDates.push_back(dates[i]);
    }
    if (indexes.size() == dates.size()) return;  // the same would be kept again
    // The worse records are absent here, so none of them can stand for a unit. Flags refer to the
    // shorter list, and indexes leads back to the full one.
    const std::vector<bool> isKept = keep(betterDates, asOf, utcOffset);
    for (size_t i = 0; i < indexes.size(); ++i)
      if (isKept[i]) kept[indexes[i]] = true;
  };
  keepSomeOfTheBetter([](const Record& record) { return record.isWhole; });
  keepSomeOfTheBetter([](const Record& record) { return record.isComplete; });
  keepSomeOfTheBetter([](const Record& record) { return record.isComplete && record.isWhole; });
  // The newest record without errors may have the last good copy of a file that could not be read since.
  const auto newestGood = std::ranges::find_if(
      newestFirst, [](const Record& record) { return record.isComplete && record.isWhole && !record.hasErrors; });
  if (newestGood != newestFirst.end()) kept[static_cast<size_t>(newestGood - newestFirst.begin())] = true;
  return kept;
}

}  // namespace kiv
