#include "core/base/DateFormats.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <ctime>

#include "core/base/Text.h"

namespace kiv {

namespace {

using namespace std::chrono;

constexpr std::array<std::string_view, 7> kWeekdays = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr std::array<std::string_view, 12> kMonths = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Year, month, day, hour, minute, second and millisecond in a pattern.
constexpr std::string_view kNumbers = "yMdHmsS";

// Takes the run of equal characters off the front of a pattern.
std::string_view takeRun(std::string_view& pattern) {
  const auto run = pattern.substr(0, pattern.find_first_not_of(pattern[0]));
  pattern.remove_prefix(run.size());
  return run;
}

// Takes a number of `least` to `most` digits off the front of a text.
std::optional<int> takeDigits(std::string_view& text, size_t least, size_t most) {
  int number = 0;
  size_t count = 0;
  while (count < most && count < text.size() && text[count] >= '0' && text[count] <= '9')
    number = number * 10 + (text[count++] - '0');
  if (count < least) return {};
  text.remove_prefix(count);
  return number;
}

// "Z", "+01:00" or "+0100": how far local time is ahead of UTC.
std::optional<minutes> offsetFromText(std::string_view text) {
  if (text == "Z") return minutes(0);
  if (!text.starts_with('+') && !text.starts_with('-')) return {};
  const int sign = text[0] == '-' ? -1 : 1;
  text.remove_prefix(1);
  const auto hour = takeDigits(text, 2, 2);
  if (text.starts_with(':')) text.remove_prefix(1);
  const auto minute = takeDigits(text, 2, 2);
  if (!hour || !minute || !text.empty() || *hour > 23 || *minute > 59) return {};
  return sign * (hours(*hour) + minutes(*minute));
}

std::optional<minutes> offsetFromZone(std::string_view zone) {
  constexpr std::pair<std::string_view, int> kZones[] = {{"GMT", 0},  {"UTC", 0},  {"UT", 0},   {"EST", -5},
                                                         {"EDT", -4}, {"CST", -6}, {"CDT", -5}, {"MST", -7},
                                                         {"MDT", -6}, {"PST", -8}, {"PDT", -7}};
  for (const auto& [name, offset] : kZones) {
    if (equalIgnoringCase(zone, name)) return hours(offset);
  }
  return offsetFromText(zone);
}

}  // namespace

std::string textFromDate(Date date, std::string_view pattern) {
  const auto [wholeSeconds, nanoseconds] = timespecOf(date);
  tm time;
  ::gmtime_r(&wholeSeconds, &time);
  const int64_t numbers[] = {time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,           time.tm_hour,
                             time.tm_min,         time.tm_sec,     nanoseconds / 1'000'000};
  std::string text;
  while (!pattern.empty()) {
    const auto run = takeRun(pattern);
    if (run == "EEE")
      text += kWeekdays[time.tm_wday];
    else if (run == "MMM")
      text += kMonths[time.tm_mon];
    else if (const auto letter = kNumbers.find(run[0]); letter != kNumbers.npos)
      text += fmt::format("{:0{}}", numbers[letter], run.size());
    else
      text += run;
  }
  return text;
}

std::optional<Date> dateFromText(std::string_view text, std::string_view pattern) {
  int numbers[] = {1970, 1, 1, 0, 0, 0, 0};
  const auto& [year, month, day, hour, minute, second, millisecond] = numbers;
  while (!pattern.empty()) {
    const auto run = takeRun(pattern);
    const auto letter = kNumbers.find(run[0]);
    if (letter == kNumbers.npos) {
      if (!text.starts_with(run)) return {};
      text.remove_prefix(run.size());
    } else if (run == "MMM") {
      const auto name =
          std::ranges::find_if(kMonths, [&](auto name) { return equalIgnoringCase(name, text.substr(0, 3)); });
      if (name == kMonths.end()) return {};
      numbers[letter] = static_cast<int>(name - kMonths.begin()) + 1;
      text.remove_prefix(3);
    } else {
      const auto number = takeDigits(text, run.size(), std::max<size_t>(run.size(), 2));
      if (!number) return {};
      numbers[letter] = *number;
    }
  }
  const auto date = std::chrono::year(year) / month / day;
  if (!text.empty() || !date.ok() || hour > 23 || minute > 59 || second > 59) return {};
  const auto time = sys_days(date) + hours(hour) + minutes(minute) + seconds(second);
  return dateFromTimespec({time.time_since_epoch().count(), millisecond * 1'000'000});
}

std::string RFC2616DateFormatter::rfc2616StringFromDate(Date date) {
  return textFromDate(date, "EEE, dd MMM yyyy HH:mm:ss") + " GMT";
}

std::string ISO8601Date::basicDateTimeStringFromDate(Date date) {
  return textFromDate(date, "yyyyMMddTHHmmssZ");
}
std::string ISO8601Date::basicDateStringFromDate(Date date) {
  return textFromDate(date, "yyyyMMdd");
}

std::optional<Date> RFC3339DateParser::parseDateString(std::string_view text) {
  constexpr std::string_view kPattern = "yyyy-MM-ddTHH:mm:ss";
  auto date = dateFromText(text.substr(0, kPattern.size()), kPattern);
  if (!date) return {};
  text.remove_prefix(kPattern.size());
  int64_t nanoseconds = 0;
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    const auto length = std::min(text.find_first_not_of("0123456789"), text.size());
    auto digits = std::string(text.substr(0, std::min<size_t>(length, 9)));
    if (digits.empty()) return {};
    digits.resize(9, '0');
    nanoseconds = std::stoi(digits);
    text.remove_prefix(length);
  }
  const auto offset = offsetFromText(text);
  if (!offset) return {};
  return dateFromTimespec({timespecOf(*date).seconds - seconds(*offset).count(), nanoseconds});
}

Result<Date> RFC822DateParser::parseDateString(std::string_view text) {
  auto rest = text;
  if (const auto comma = rest.find(", "); comma != rest.npos) rest.remove_prefix(comma + 2);
  const auto parse = [](std::string_view text) {
    auto date = dateFromText(text, "d MMM yyyy HH:mm:ss");
    return date ? date : dateFromText(text, "d MMM yyyy HH:mm");
  };
  if (const auto date = parse(rest)) return *date;
  if (const auto blank = rest.rfind(' '); blank != rest.npos) {
    const auto offset = offsetFromZone(rest.substr(blank + 1));
    const auto date = parse(rest.substr(0, blank));
    if (date && offset) return dateFromTimespec({timespecOf(*date).seconds - seconds(*offset).count(), 0});
  }
  return fail("RFC822DateParserErrorDomain", -1, fmt::format("failed to parse RFC822 date {}", text));
}

}  // namespace kiv
