#pragma once

#include <cstdlib>

namespace kiv {

// The process's time zone, for the length of a test.
struct TestTimeZone {
  explicit TestTimeZone(const char* rule) { setenv("TZ", rule, 1); }
  ~TestTimeZone() { unsetenv("TZ"); }

  static constexpr auto kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";
};

}  // namespace kiv
