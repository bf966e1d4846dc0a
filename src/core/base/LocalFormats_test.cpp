#include "core/base/LocalFormats.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>

#include <cstdlib>

#include "core/base/Text.h"

namespace kiv {
namespace {

TEST(LocalFormats, FollowTheEnvironmentAndAreAmericanWithoutOne) {
  const icu::Locale before;
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  const Date winter = dateFromSeconds(1'700'000'000.9), summer = dateFromSeconds(1'690'000'000);
  UErrorCode status = U_ZERO_ERROR;
  for (const char* unset : {"en_US_POSIX", ""}) {
    icu::Locale::setDefault(icu::Locale(unset), status);
    EXPECT_EQ(localText(1234567), "1,234,567");
    EXPECT_EQ(localText(winter), "11/14/23, 11:13\u202FPM");
    EXPECT_EQ(localDay(winter), "Nov 14, 2023");
    EXPECT_EQ(localDayAndTime(winter), "Nov 14, 2023, 11:13\u202FPM");
    EXPECT_EQ(logTextFromDate(winter), "14-Nov-2023 23:13:20 CET");
    EXPECT_EQ(logTextFromDate(summer), "22-Jul-2023 06:26:40 CEST");
  }
  icu::Locale::setDefault(icu::Locale("de_DE"), status);
  EXPECT_EQ(localText(1234.56, 1), "1.234,6");
  EXPECT_EQ(localText(summer), "22.07.23, 06:26");
  EXPECT_EQ(descriptionForSize(1'234'567'890'123), "1.234,568 GB");
  icu::Locale::setDefault(before, status);
  unsetenv("TZ");
}

}  // namespace
}  // namespace kiv
