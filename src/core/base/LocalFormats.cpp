#include "core/base/LocalFormats.h"

#include <unicode/numberformatter.h>
#include <unicode/simpletz.h>
#include <unicode/smpdtfmt.h>

#include <ctime>
#include <memory>
#include <string_view>

namespace kiv {

namespace {

using icu::DateFormat;

icu::Locale locale() {
  const auto& locale = icu::Locale::getDefault();
  const bool isSet = *locale.getLanguage() && std::string_view(locale.getVariant()) != "POSIX";
  return isSet ? locale : icu::Locale::getUS();
}

tm localTime(Date date) {
  tzset();  // localtime_r alone keeps the time zone that the process began with
  const time_t seconds = timespecOf(date).seconds;
  tm time{};
  localtime_r(&seconds, &time);
  return time;
}

std::string text(DateFormat& format, Date date, const tm& time) {
  format.adoptTimeZone(new icu::SimpleTimeZone(static_cast<int32_t>(time.tm_gmtoff) * 1000, {}));
  icu::UnicodeString text;
  std::string utf8;
  return format.format(secondsSince1970(date) * 1000, text).toUTF8String(utf8);
}

std::string text(Date date, DateFormat::EStyle dayStyle, DateFormat::EStyle timeStyle) {
  const std::unique_ptr<DateFormat> format(DateFormat::createDateTimeInstance(dayStyle, timeStyle, locale()));
  return text(*format, date, localTime(date));
}

}  // namespace

std::string localText(double number, int mostFractionDigits) {
  UErrorCode status = U_ZERO_ERROR;
  std::string utf8;
  return icu::number::NumberFormatter::withLocale(locale())
      .precision(icu::number::Precision::maxFraction(mostFractionDigits))
      .formatDouble(number, status)
      .toString(status)
      .toUTF8String(utf8);
}

std::string localText(Date date) {
  return text(date, DateFormat::kShort, DateFormat::kShort);
}

std::string localDay(Date date) {
  return text(date, DateFormat::kMedium, DateFormat::kNone);
}

std::string localDayAndTime(Date date) {
  return text(date, DateFormat::kMedium, DateFormat::kShort);
}

std::string logTextFromDate(Date date) {
  UErrorCode status = U_ZERO_ERROR;
  icu::SimpleDateFormat format("dd-MMM-yyyy HH:mm:ss", locale(), status);
  const tm time = localTime(date);
  return text(format, date, time) + " " + time.tm_zone;
}

}  // namespace kiv
