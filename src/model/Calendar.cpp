#include "model/Calendar.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "model/DocumentFields.h"

namespace kiv::Calendar {

using namespace std::chrono;

static seconds offsetAt(seconds sinceEpoch) {
  tzset();  // localtime_r alone keeps the time zone that the process began with
  const time_t time = sinceEpoch.count();
  tm local{};
  localtime_r(&time, &local);
  return seconds(local.tm_gmtoff);
}

local_seconds localTime(sys_seconds time) {
  return local_seconds(time.time_since_epoch() + offsetAt(time.time_since_epoch()));
}

sys_seconds date(local_seconds localTime) {
  const seconds local = localTime.time_since_epoch();
  // mktime's answer for skipped and repeated times depends on what it was asked before. Instead try the offsets in
  // force a day before and a day after.
  const seconds before = local - offsetAt(local - days(1)), after = local - offsetAt(local + days(1));
  const bool onlyAfterFits = before + offsetAt(before) != local && after + offsetAt(after) == local;
  return sys_seconds(onlyAfterFits ? after : before);
}

minutes timeOfDay(const Json& object, std::string_view key) {
  const std::string text = document::read<std::string>(object, key).value_or("");
  const auto number = [](const char* digits) { return std::clamp(std::strtol(digits, nullptr, 10), -99L, 99L); };
  return hours(number(text.c_str())) + minutes(number(text.c_str() + text.rfind(':') + 1));
}

constexpr std::string_view kNames[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

weekday weekdayNamed(std::string_view name) {
  const auto found = std::ranges::find(kNames, name);
  return weekday(found == std::end(kNames) ? 0 : static_cast<unsigned>(found - kNames));
}

bool isWeekday(std::string_view name) {
  return std::ranges::find(kNames, name) != std::end(kNames);
}

std::bitset<7> weekdays(const Json& object, std::string_view key) {
  std::vector<std::string> names;
  ReadDocument{object}(key, names);
  std::bitset<7> result;
  for (const auto& name : names) result.set(weekdayNamed(name).c_encoding());
  return result;
}

bool isOnOneOf(std::bitset<7> weekdays, sys_seconds time) {
  return weekdays[weekday(floor<days>(localTime(time))).c_encoding()];
}

}  // namespace kiv::Calendar
