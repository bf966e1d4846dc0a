#include "core/base/DateFormats.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>

#include "core/base/Text.h"

namespace kiv {

namespace {

using namespace std::chrono;

constexpr std::array<std::string_view, 7> kWeekdays = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr std::array<std::string_view, 12> kMonths = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// The run of equal characters that a pattern begins with.
std::string_view nextRun(std::string_view pattern) {
  return pattern.substr(0, std::min(pattern.find_first_not_of(pattern[0]), pattern.size()));
}

// Takes digits off the front of a text, at least and at most so many.
std::optional<int> takeDigits(std::string_view& text, size_t least, size_t most) {
  int number = 0;
  size_t count = 0;
  while (count < most && count < text.size() && text[count] >= '0' && text[count] <= '9')
    number = number * 10 + (text[count++] - '0');
  if (count < least) return {};
  text.remove_prefix(count);
  return number;
}

// "Z", "+01:00" or "+0100": what local time is ahead of UTC.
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
  const sys_seconds moment{seconds(wholeSeconds)};
  const auto day = floor<days>(moment);
  const year_month_day calendar(day);
  const hh_mm_ss time(moment - day);
  std::string text;
  while (!pattern.empty()) {
    const auto run = nextRun(pattern);
    pattern.remove_prefix(run.size());
    const auto digits = [&](auto number) { text += fmt::format("{:0{}}", number, run.size()); };
    switch (run[0]) {
      case 'y':
        digits(static_cast<int>(calendar.year()));
        break;
      case 'd':
        digits(static_cast<unsigned>(calendar.day()));
        break;
      case 'H':
        digits(time.hours().count());
        break;
      case 'm':
        digits(time.minutes().count());
        break;
      case 's':
        digits(time.seconds().count());
        break;
      case 'S':
        digits(nanoseconds / 1'000'000);
        break;
      case 'E':
        text += kWeekdays[weekday(day).c_encoding()];
        break;
      case 'M': {
        const auto month = static_cast<unsigned>(calendar.month());
        if (run.size() == 3) {
          text += kMonths[month - 1];
        } else {
          digits(month);
        }
        break;
      }
      default:
        text += run;
    }
  }
  return text;
}

std::optional<Date> dateFromText(std::string_view text, std::string_view pattern) {
  int year = 1970, month = 1, day = 1, hour = 0, minute = 0, second = 0, millisecond = 0;
  while (!pattern.empty()) {
    const auto run = nextRun(pattern);
    pattern.remove_prefix(run.size());
    const auto letter = std::string_view("yMdHmsS").find(run[0]);
    if (letter == std::string_view::npos) {
      if (!text.starts_with(run)) return {};
      text.remove_prefix(run.size());
    } else if (run == "MMM") {
      const auto name =
          std::ranges::find_if(kMonths, [&](auto name) { return equalIgnoringCase(name, text.substr(0, 3)); });
      if (name == kMonths.end()) return {};
      month = static_cast<int>(name - kMonths.begin()) + 1;
      text.remove_prefix(3);
    } else {
      const auto number = takeDigits(text, run.size(), std::max<size_t>(run.size(), 2));
      if (!number) return {};
      *std::array{&year, &month, &day, &hour, &minute, &second, &millisecond}[letter] = *number;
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
