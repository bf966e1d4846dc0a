#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/Date.h"
#include "core/base/Result.h"

// Dates as text: always the Gregorian calendar, English names and UTC, whatever the user's settings.
namespace kiv {

// A pattern is made of runs of y M d H m s S (digits, as many as letters), MMM (Nov) and EEE (Sun); the rest stands for
// itself. "yyyy-MM-dd HH:mm" gives 1994-11-06 08:49.
std::string textFromDate(Date date, std::string_view pattern);
// When reading, a single letter takes one or two digits, and names match in any case. EEE isn't understood.
std::optional<Date> dateFromText(std::string_view text, std::string_view pattern);

namespace RFC2616DateFormatter {
std::string rfc2616StringFromDate(Date date);  // Sun, 06 Nov 1994 08:49:37 GMT
}

namespace ISO8601Date {
std::string basicDateTimeStringFromDate(Date date);  // 19941106T084937Z
std::string basicDateStringFromDate(Date date);      // 19941106
}  // namespace ISO8601Date

namespace RFC3339DateParser {
std::optional<Date> parseDateString(std::string_view text);  // 2020-01-02T03:04:05.678+01:00
}

namespace RFC822DateParser {
Result<Date> parseDateString(std::string_view text);  // Sun, 6 Nov 1994 08:49 PST; weekday, seconds, zone optional
}

}  // namespace kiv
