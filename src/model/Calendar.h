#pragma once

#include <bitset>
#include <chrono>
#include <string_view>

#include "core/base/Json.h"

// Local time: the Gregorian calendar in the computer's time zone, as that is at the moment of the call. Any thread.
namespace kiv::Calendar {

std::chrono::local_seconds localTime(std::chrono::sys_seconds time);
// The moment of a local time. A time that comes twice when clocks are set back means the first one. A time that is
// skipped when clocks are set forward counts on from before the change: 02:30 is 03:30.
std::chrono::sys_seconds date(std::chrono::local_seconds localTime);

// --- Times and weekdays as plans write them ---

// "08:30". A text without a colon is both hour and minute; what is no number is 0.
std::chrono::minutes timeOfDay(const Json& object, std::string_view key);
// "Sun" to "Sat"; any other text is Sunday.
std::chrono::weekday weekdayNamed(std::string_view name);
bool isWeekday(std::string_view name);
// A list of names, as a set that is indexed from Sunday.
std::bitset<7> weekdays(const Json& object, std::string_view key);
bool isOnOneOf(std::bitset<7> weekdays, std::chrono::sys_seconds time);

}  // namespace kiv::Calendar
