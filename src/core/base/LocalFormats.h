#pragma once

#include <string>

#include "core/base/Date.h"

// Numbers and dates for people: in the language and country of the environment (LANG and the like) and the computer's
// time zone. Where the environment names no language, as for many daemons, the format is American. Any thread.
namespace kiv {

std::string localText(double number, int mostFractionDigits = 0);  // 1,234.5
std::string localText(Date date);                                  // 11/14/23, 10:13 PM
std::string localDay(Date date);                                   // Nov 14, 2023
std::string localDayAndTime(Date date);                            // Nov 14, 2023, 10:13 PM
std::string logTextFromDate(Date date);                            // 14-Nov-2023 22:13:20 CET

}  // namespace kiv
