#pragma once

#include <chrono>
#include <cstdint>

namespace kiv {

// A point in time, with nanoseconds. Years 1678 to 2261; conversions clamp to them.
using Date = std::chrono::sys_time<std::chrono::nanoseconds>;

inline Date now() {
  return std::chrono::system_clock::now();
}

Date dateFromSeconds(double secondsSince1970);
double secondsSince1970(Date date);
int64_t wholeSecondsSince1970(Date date);  // cut toward zero
Date addDays(Date date, double days);      // of 24 hours; clamps, too

// File timestamps: whole seconds rounded down, and the nanoseconds above them.
struct Timespec {
  int64_t seconds = 0;
  int64_t nanoseconds = 0;
  bool operator==(const Timespec&) const = default;
};
Date dateFromTimespec(Timespec time);
Timespec timespecOf(Date date);
// Whether both are the same to the microsecond, or to the millisecond where `time` has no finer digits (older records).
bool matchesTimespec(Date date, Timespec time);

}  // namespace kiv
