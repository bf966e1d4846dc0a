#include "core/net/NetMonitor.h"

#include <gtest/gtest.h>

#include <cmath>

namespace kiv {
namespace {

TEST(NetMonitor, YieldsToOtherTrafficAndRecovers) {
  using std::chrono::milliseconds;
  const auto start = std::chrono::steady_clock::now();
  const auto at = [&](int ms, uint64_t bytes) { return NetMonSample{start + milliseconds(ms), bytes}; };
  NetMonitor monitor(at(0, 5000));
  EXPECT_TRUE(std::isnan(monitor.averageBPS()));

  EXPECT_EQ(monitor.sample(10'000, at(100, 5000)), 1);
  EXPECT_EQ(monitor.sample(10'000, at(1000, 5300)), 1);  // chatter
  EXPECT_EQ(monitor.sample(10'000, at(2000, 15'300)), 0.0001);
  EXPECT_EQ(monitor.sample(10'000, at(4000, 15'300)), 0.25);
  EXPECT_EQ(monitor.sample(0, at(5000, 25'300)), 0.375);  // without a rate of one's own there is no comparison
  EXPECT_EQ(monitor.sample(10'000, at(6000, 100)), 0.5);  // the counters began anew
  EXPECT_EQ(monitor.sample(10'000, fail("TestErrorDomain", -1, "no counters")), 1);
  EXPECT_EQ(monitor.sample(30'000, at(11'000, 100)), 1);
  EXPECT_EQ(monitor.averageBPS(), 12'500);
}

}  // namespace
}  // namespace kiv
