#include "kivagent/upkeep/Retention.h"

#include <algorithm>
#include <string_view>

#include "core/base/LocalFormats.h"
#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

using namespace std::chrono;

struct Ranges {
  std::string_view name, unit;
  int64_t count;
  sys_seconds (*start)(sys_seconds end);  // of the range that ends then
};

// Where a day, week or month begins the next, its range is the whole one before.
sys_seconds startOfHour(sys_seconds end) {
  return end - hours(1);
}
sys_seconds startOfDay(sys_seconds end) {
  return floor<days>(end - seconds(1));
}
sys_seconds startOfWeek(sys_seconds end) {
  const auto passed = weekday(floor<days>(end)) - Sunday;
  return end - (passed == days(0) ? days(7) : passed);
}
sys_seconds startOfMonth(sys_seconds end) {
  const auto day = floor<days>(end);
  const year_month_day date(day);
  const auto first =
      date.day() == std::chrono::day(1) ? date.year() / date.month() / 1 - months(1) : date.year() / date.month() / 1;
  return sys_days(first) + (end - day);
}

}  // namespace

std::vector<bool> Retention::keep(std::span<const sys_seconds> newestFirst, sys_seconds asOf, seconds utcOffset) const {
  std::vector<bool> kept(newestFirst.size());
  if (kept.empty()) return kept;
  const auto newestUntil = [&](sys_seconds date) {
    return static_cast<size_t>(std::ranges::lower_bound(newestFirst, date, std::greater()) - newestFirst.begin());
  };

  const sys_seconds topOfHour = floor<std::chrono::hours>(asOf + utcOffset) - utcOffset;
  size_t count = 0;
  for (size_t i = newestUntil(asOf); i < kept.size() && newestFirst[i] >= topOfHour; ++i, ++count) kept[i] = true;
  LOG_INFO("keeping all backup records since the top of the hour ({}): {} backup record{}", localText(topOfHour), count,
           plural(count));
  kept.front() = true;

  const sys_seconds oldest = newestFirst.back();
  sys_seconds end = topOfHour;
  for (const Ranges& ranges :
       {Ranges{"hourly", "hour", hours, startOfHour}, Ranges{"daily", "day", days, startOfDay},
        Ranges{"weekly", "week", weeks, startOfWeek}, Ranges{"monthly", "month", months, startOfMonth}}) {
    LOG_INFO("retaining {} backup records for {} {}(s)", ranges.name, ranges.count, ranges.unit);
    const sys_seconds firstEnd = end;
    size_t found = 0;
    for (int64_t done = 0; done < ranges.count; ++done) {
      if (end <= oldest) {
        LOG_INFO("{}: reached oldest backup record ({}); stopping after {} of {} {}(s)", ranges.name, localText(oldest),
                 done, ranges.count, ranges.unit);
        break;
      }
      const sys_seconds start = ranges.start(end);
      const size_t newest = newestUntil(end);
      if (newest < kept.size() && newestFirst[newest] >= start && !kept[newest]) {
        LOG_DETAIL("{} {} - {}: keeping backup record {}", ranges.name, localText(start), localText(end),
                   localText(newestFirst[newest]));
        kept[newest] = true;
        ++found;
      }
      end = start;
    }
    LOG_INFO("keeping {} {} backup record(s) between {} and {}", found, ranges.name, localText(end),
             localText(firstEnd));
  }
  return kept;
}

}  // namespace kiv
