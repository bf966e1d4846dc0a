#include "model/BackupPlanSchedule.h"

#include <algorithm>
#include <ctime>

#include "core/base/DateFormats.h"
#include "core/base/ZoLog.h"
#include "model/Calendar.h"
#include "model/DocumentFields.h"

namespace kiv::BackupPlanSchedule {

using namespace std::chrono;

namespace {

// Periods are counted from here: a Monday.
constexpr sys_seconds kReference = sys_days(2001y / January / 1);

// A number of the schedule, limited so that it can't carry a date out of range.
int64_t number(const Json& schedule, std::string_view key, int64_t absent, int64_t smallest) {
  return std::clamp<int64_t>(document::read<int64_t>(schedule, key).value_or(absent), smallest, 10'000);
}

sys_seconds beginOfPeriod(sys_seconds time, seconds period) {
  const seconds into = (time - kReference) % period;
  return time - (into < 0s ? into + period : into);
}

sys_seconds firstAtOrAfter(sys_seconds earliest, sys_seconds first, seconds period) {
  return first >= earliest ? first : first + (earliest - first + period - 1s) / period * period;
}

std::optional<sys_seconds> hourly(const Json& schedule, sys_seconds earliest, sys_seconds now) {
  const auto weekdays = Calendar::weekdays(schedule, "daysOfWeek");
  if (weekdays.none()) return {};
  const auto isAllowed = [&](sys_seconds date) { return Calendar::isOnOneOf(weekdays, date); };
  const hours period(number(schedule, "everyHours", 1, 1));
  const minutes offset(number(schedule, "minutesAfterHour", 0, -10'000));
  const auto first = firstAtOrAfter(earliest, beginOfPeriod(now, period) + offset, period);
  // After as many periods as a week has hours, the weekdays repeat.
  for (int i = 0; i < 7 * 24; ++i)
    if (isAllowed(first + i * period)) return first + i * period;
  // Whole weeks always begin on the same weekday. If the plan doesn't allow that one, its next allowed day counts.
  auto date = first;
  while (!isAllowed(date)) date += days(1);
  return date;
}

sys_seconds daily(const Json& schedule, sys_seconds earliest, sys_seconds now) {
  const auto weekdays = Calendar::weekdays(schedule, "daysOfWeek");
  const auto isAllowed = [&](sys_seconds date) { return weekdays.none() || Calendar::isOnOneOf(weekdays, date); };
  local_seconds slot = floor<days>(Calendar::localTime(now)) + Calendar::timeOfDay(schedule, "timeOfDay");
  // What was due last is made up today, unless this is no day for backups.
  if (isAllowed(now))
    while (Calendar::date(slot) > now || !isAllowed(Calendar::date(slot))) slot -= days(1);
  slot += std::max(days(0), floor<days>(Calendar::localTime(earliest) - slot));
  while (Calendar::date(slot) < earliest || !isAllowed(Calendar::date(slot))) slot += days(1);
  return Calendar::date(slot);
}

sys_seconds weekly(const Json& schedule, sys_seconds earliest, sys_seconds now) {
  const days period(7 * number(schedule, "everyWeeks", 1, 1));
  const auto begin = floor<days>(Calendar::localTime(beginOfPeriod(now, period)));
  const auto dayOfWeek = Calendar::weekdayNamed(document::read<std::string>(schedule, "dayOfWeek").value_or(""));
  local_seconds slot = begin - (weekday(begin) - dayOfWeek) + Calendar::timeOfDay(schedule, "timeOfDay");
  slot += (floor<days>(Calendar::localTime(earliest) - slot) / period - 1) * period;
  while (Calendar::date(slot) < earliest) slot += period;
  return Calendar::date(slot);
}

}  // namespace

std::optional<Date> nextScheduledBackupDate(const BackupPlan& plan, std::optional<Date> lastSessionEndDate, Date now) {
  // The end of the last session is stored in whole seconds: the session may have begun and ended within that second.
  const auto earliest =
      lastSessionEndDate ? floor<seconds>(*lastSessionEndDate) + 1s : ceil<seconds>(plan.creationDate.value_or(Date()));
  const auto second = floor<seconds>(now);
  const auto type = document::read<std::string>(plan.scheduleJSON, "type");
  std::optional<sys_seconds> next;
  if (type == "Hourly") next = hourly(plan.scheduleJSON, earliest, second);
  if (type == "Daily") next = daily(plan.scheduleJSON, earliest, second);
  if (type == "Weekly") next = weekly(plan.scheduleJSON, earliest, second);
  if (!next) return {};
  const Date date = dateFromTimespec({next->time_since_epoch().count(), 0});
  LOG_DEBUG("next scheduled backup date for plan {} is {}", plan.planUUID, textFromDate(date, "yyyy-MM-dd HH:mm:ss"));
  return date;
}

Result<> check(const Json& schedule) {
  const auto refuse = [](std::string what) {
    return fail("BackupPlanErrorDomain", -1, "The schedule would not run as it is meant: " + what);
  };
  const std::string type = json::text(schedule, "type").value_or("");
  if (type != "Hourly" && type != "Daily" && type != "Weekly" && type != "Manual")
    return refuse(fmt::format(R"("type" is "{}", not "Hourly", "Daily", "Weekly" or "Manual")", type));

  for (const char* key : {"timeOfDay", "pauseFrom", "pauseTo"}) {
    const std::string time = json::text(schedule, key).value_or("00:00");
    tm parsed{};
    const char* const end = strptime(time.c_str(), "%H:%M", &parsed);
    if (!end || *end) return refuse(fmt::format(R"("{}" is "{}", not a time such as "21:30")", key, time));
  }

  std::vector<std::string> days;
  ReadDocument{schedule}("daysOfWeek", days);
  if (type == "Hourly" && days.empty()) return refuse(R"("daysOfWeek" is missing, a list such as ["Mon", "Tue"])");
  const auto dayOfWeek = json::text(schedule, "dayOfWeek");
  if (type == "Weekly" && !dayOfWeek) return refuse(R"("dayOfWeek" is missing, such as "Sun")");
  if (type == "Weekly") days.push_back(*dayOfWeek);
  for (const std::string& day : days)
    if (!Calendar::isWeekday(day)) return refuse(fmt::format(R"("{}" is no day such as "Mon")", day));
  return {};
}

}  // namespace kiv::BackupPlanSchedule
