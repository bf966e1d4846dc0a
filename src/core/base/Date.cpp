#include "core/base/Date.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace kiv {

namespace {
constexpr int64_t kNanos = 1'000'000'000;
}

Date dateFromSeconds(double secondsSince1970) {
  if (std::isnan(secondsSince1970)) return {};
  // Inside the range first: converting a larger double to an integer is undefined.
  constexpr double kLimit = std::numeric_limits<int64_t>::max() / kNanos + 1;
  const double clamped = std::clamp(secondsSince1970, -kLimit, kLimit);
  const double whole = std::floor(clamped);
  return dateFromTimespec({static_cast<int64_t>(whole), std::llround((clamped - whole) * kNanos)});
}

double secondsSince1970(Date date) {
  const auto time = timespecOf(date);
  return static_cast<double>(time.seconds) + static_cast<double>(time.nanoseconds) / kNanos;
}

int64_t wholeSecondsSince1970(Date date) {
  return date.time_since_epoch().count() / kNanos;
}

Date addDays(Date date, double days) {
  return dateFromSeconds(secondsSince1970(date) + days * 86'400);
}

Date dateFromTimespec(Timespec time) {
  constexpr __int128 kMin = std::numeric_limits<int64_t>::min(), kMax = std::numeric_limits<int64_t>::max();
  const auto total = static_cast<__int128>(time.seconds) * kNanos + time.nanoseconds;
  return Date(std::chrono::nanoseconds(static_cast<int64_t>(std::clamp(total, kMin, kMax))));
}

Timespec timespecOf(Date date) {
  Timespec time{date.time_since_epoch().count() / kNanos, date.time_since_epoch().count() % kNanos};
  if (time.nanoseconds < 0) {
    --time.seconds;
    time.nanoseconds += kNanos;
  }
  return time;
}

bool matchesTimespec(Date date, Timespec time) {
  const auto milliseconds = [](int64_t nanoseconds) { return (nanoseconds + 500'000) / 1'000'000; };
  const auto mine = timespecOf(date);
  const auto other = timespecOf(dateFromTimespec(time));  // clamped as the date was
  if (mine.seconds != other.seconds) return false;
  if (other.nanoseconds % 1'000'000 != 0) return mine.nanoseconds / 1'000 == other.nanoseconds / 1'000;
  return milliseconds(mine.nanoseconds) == milliseconds(other.nanoseconds);
}

}  // namespace kiv
