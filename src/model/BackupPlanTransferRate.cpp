#include "model/BackupPlanTransferRate.h"

#include <algorithm>

#include "model/Calendar.h"
#include "model/DocumentFields.h"

namespace kiv::BackupPlanTransferRate {

using namespace std::chrono;

// A plan that gives only a rate means it to hold always.
static bool isEnabled(const Json& json) {
  return document::read<bool>(json, "enabled").value_or(json.contains("maxKBPS"));
}
static bool isForAlways(const Json& json) {
  // Without its days, a window would never apply.
  return document::read<std::string>(json, "scheduleType").value_or(json.contains("daysOfWeek") ? "" : "Always") ==
         "Always";
}
static Date today(const Json& json, std::string_view key, Date now) {
  return Calendar::date(floor<days>(Calendar::localTime(floor<seconds>(now))) + Calendar::timeOfDay(json, key));
}

static bool isLimited(const Json& json, Date now) {
  if (!isEnabled(json)) return false;
  if (isForAlways(json)) return true;
  if (!Calendar::isOnOneOf(Calendar::weekdays(json, "daysOfWeek"), floor<seconds>(now))) return false;
  const Date start = today(json, "startTimeOfDay", now), end = today(json, "endTimeOfDay", now);
  return start <= end ? start < now && now <= end : start < now || now <= end;
}

HTTPThrottle currentThrottle(const Json& json, Date now) {
  return {isLimited(json, now) ? 2 : 0, document::read<uint32_t>(json, "maxKBPS").value_or(0)};
}

std::optional<Date> earliestNextThrottleChange(const Json& json, Date now) {
  if (!isEnabled(json) || isForAlways(json)) return {};
  const auto next = [&](std::string_view key) {
    const Date date = today(json, key, now);
    return date <= now ? date + days(1) : date;
  };
  return std::min(next("startTimeOfDay"), next("endTimeOfDay"));
}

}  // namespace kiv::BackupPlanTransferRate
