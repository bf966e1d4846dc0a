#include "core/base/DateFormats.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace kiv {
namespace {

const Date kDate = dateFromTimespec({784'111'777, 0});  // 6 November 1994, 08:49:37 UTC

TEST(Date, ConvertsEveryNumber) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  EXPECT_EQ(timespecOf(dateFromSeconds(-1.25)), (Timespec{-2, 750'000'000}));
  EXPECT_EQ(wholeSecondsSince1970(dateFromSeconds(-1.25)), -1);
  EXPECT_EQ(secondsSince1970(dateFromSeconds(1.25)), 1.25);
  EXPECT_EQ(dateFromSeconds(std::nan("")), Date());
  EXPECT_EQ(dateFromSeconds(kInfinity), Date::max());
  EXPECT_EQ(dateFromSeconds(-1e300), Date::min());
  EXPECT_EQ(dateFromTimespec({std::numeric_limits<int64_t>::max(), std::numeric_limits<int64_t>::max()}), Date::max());
  for (auto date : {Date::min(), Date::max()}) EXPECT_EQ(dateFromTimespec(timespecOf(date)), date);
  EXPECT_EQ(textFromDate(Date::min(), "yyyy-MM-dd"), "1677-09-21");
}

TEST(Date, MatchesTimestampsAsExactlyAsTheyWereKept) {
  const auto date = dateFromSeconds(100.0012345);
  EXPECT_TRUE(matchesTimespec(date, {100, 1'234'500}));
  EXPECT_TRUE(matchesTimespec(date, {100, 1'234'000}));
  EXPECT_FALSE(matchesTimespec(date, {100, 1'235'000}));
  EXPECT_TRUE(matchesTimespec(date, {100, 1'000'000}));
  EXPECT_FALSE(matchesTimespec(date, {100, 2'000'000}));
  EXPECT_FALSE(matchesTimespec(date, {101, 1'234'500}));
  // A file from the year 2400 doesn't look changed at every backup.
  const Timespec farAway{13'569'465'600, 5};
  EXPECT_TRUE(matchesTimespec(dateFromTimespec(farAway), farAway));
}

TEST(DateFormats, Write) {
  EXPECT_EQ(RFC2616DateFormatter::rfc2616StringFromDate(kDate), "Sun, 06 Nov 1994 08:49:37 GMT");
  EXPECT_EQ(ISO8601Date::basicDateTimeStringFromDate(kDate), "19941106T084937Z");
  EXPECT_EQ(ISO8601Date::basicDateStringFromDate(kDate), "19941106");
}

TEST(DateFormats, ReadRFC3339) {
  using namespace std::chrono_literals;
  const std::pair<const char*, std::optional<Date>> cases[] = {
      {"1994-11-06T08:49:37Z", kDate},
      {"1994-11-06T08:49:37.678Z", kDate + 678ms},
      {"1994-11-06T08:49:37.1234567Z", kDate + 123'456'700ns},
      {"1994-11-06T08:49:37.678+01:00", kDate + 678ms - 1h},
      {"1994-11-06T08:49:37-07:30", kDate + 7h + 30min},
      {"0001-01-01T00:00:00+01:00", Date::min()},
      {"1994-11-06", std::nullopt},
      {"1994-11-06T08:49:37", std::nullopt},
      {"1994-11-06T08:49:37.Z", std::nullopt},
      {"1994-11-06T24:49:37Z", std::nullopt},
      {"1994-02-29T08:49:37Z", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [text, date] : cases) EXPECT_EQ(RFC3339DateParser::parseDateString(text), date) << text;
}

TEST(DateFormats, ReadRFC822) {
  using namespace std::chrono_literals;
  const std::pair<const char*, Date> cases[] = {{"Sun, 06 Nov 1994 08:49:37 GMT", kDate},
                                                {"6 nov 1994 08:49:37", kDate},
                                                {"Sun, 6 Nov 1994 08:49", kDate - 37s},
                                                {"06 Nov 1994 08:49 PST", kDate - 37s + 8h},
                                                {"6 Nov 1994 08:49:37 +0100", kDate - 1h}};
  for (const auto& [text, date] : cases) EXPECT_EQ(RFC822DateParser::parseDateString(text).value(), date) << text;

  const auto failed = RFC822DateParser::parseDateString("Sun, 6 Foo 1994 08:49:37 GMT");
  ASSERT_FALSE(failed);
  EXPECT_EQ(failed.error().description(), "failed to parse RFC822 date Sun, 6 Foo 1994 08:49:37 GMT");
}

}  // namespace
}  // namespace kiv
