#include "core/net/NetworkInterfaceSet.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

TEST(NetworkInterfaceSet, OneWiFiRouteIsEnough) {
  NetworkInterfaceSet set;
  set.networkInterfaces = {{"eth0", {"eth0", "eth0", "Ethernet"}}, {"wlan0", {"wlan0", "wlan0", "IEEE80211"}}};
  set.primaryIPV4Name = "eth0";
  EXPECT_FALSE(set.isWiFiActive());
  set.primaryIPV6Name = "wlan0";
  EXPECT_TRUE(set.isWiFiActive());
}

}  // namespace
}  // namespace kiv
