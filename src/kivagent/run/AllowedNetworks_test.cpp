#include "kivagent/run/AllowedNetworks.h"

#include <gtest/gtest.h>

namespace kiv {
namespace {

NetworkInterfaceSet networks(std::string ipv4, std::string ipv6) {
  return {.networkInterfaces = {{"wlan0", {"wlan0", "", std::string(NetworkInterface::kWiFiType)}},
                                {"eth0", {"eth0", "", "Ethernet"}}},
          .primaryIPV4Name = std::move(ipv4),
          .primaryIPV6Name = std::move(ipv6)};
}

BackupPlan wiFiPlan(bool include, std::set<std::string> names) {
  BackupPlan plan;
  plan.includeWiFiNetworks = include;
  plan.excludedWiFiNetworkNames = std::move(names);
  return plan;
}

BackupPlan interfacePlan(bool include, std::set<NetworkInterface> interfaces) {
  BackupPlan plan;
  plan.includeNetworkInterfaces = include;
  plan.excludedNetworkInterfaces = std::move(interfaces);
  return plan;
}

TEST(AllowedNetworksTest, FollowsThePlansRules) {
  const std::string notIncluded = "Not connected to a network interface which is included in the backup's settings.";
  const struct {
    BackupPlan plan;
    NetworkInterfaceSet set;
    std::string refusal;
  } cases[] = {
      {BackupPlan(), networks("", ""), ""},
      {wiFiPlan(true, {"cafe"}), networks("wlan0", ""), ""},
      {wiFiPlan(true, {"Home"}), networks("wlan0", ""),
       "Connected to WiFi network 'Cafe' which is not included in the backup's settings."},
      {wiFiPlan(true, {}), networks("", "wlan0"),
       "Connected to WiFi network 'Cafe' which is not included in the backup's settings."},
      {wiFiPlan(true, {"Home"}), networks("eth0", ""), ""},
      {wiFiPlan(false, {"CAFE"}), networks("wlan0", ""),
       "Connected to WiFi network 'Cafe' which is excluded in the backup's settings."},
      {wiFiPlan(false, {"Home"}), networks("wlan0", ""), ""},
      {interfacePlan(true, {{"eth0", "", ""}}), networks("wlan0", "eth0"), ""},
      {interfacePlan(true, {{"eth0", "", ""}}), networks("wlan0", ""), notIncluded},
      {interfacePlan(true, {}), networks("", ""), notIncluded},
      {interfacePlan(false, {{"eth0", "Dock", ""}}), networks("wlan0", "eth0"),
       "Connected to network interface 'Dock' which is excluded in the backup's settings."},
      {interfacePlan(false, {{"eth0", "", ""}}), networks("eth0", ""),
       "Connected to network interface 'eth0' which is excluded in the backup's settings."},
      {interfacePlan(false, {{"eth0", "", ""}}), networks("wlan0", "wlan0"), ""},
  };
  for (const auto& [plan, set, refusal] : cases) {
    const AllowedNetworks allowed(
        plan, {.currentWiFiNetworkName = [] { return "Cafe"; }, .networkInterfaceSet = [&] { return set; }});
    const auto answer = allowed.isOnAllowedNetwork();
    EXPECT_EQ(answer ? "" : answer.error().description(), refusal) << &plan - &cases[0].plan;
  }
}

TEST(AllowedNetworksTest, AsksClientsForTheName) {
  int requests = 0, answerAfter = 3;
  bool isStopping = false;
  std::vector<Error> errors;
  AllowedNetworks allowed(
      wiFiPlan(true, {"Home"}),
      {.wait = [&](auto) { return !isStopping; },
       .errorOccurred = [&](const Error& error) { errors.push_back(error); },
       .cachedWiFiSSID = [&] { return requests >= answerAfter ? std::optional<std::string>("Home") : std::nullopt; },
       .requestWiFiSSIDFromDelegate = [&] { return ++requests > 0; },
       .currentWiFiNetworkName = [] { return std::nullopt; },
       .networkInterfaceSet = [] { return networks("wlan0", ""); }});
  EXPECT_TRUE(allowed.isStillOnAllowedNetwork());
  EXPECT_EQ(requests, 3);
  requests = 0;
  EXPECT_TRUE(allowed.isStillOnAllowedNetwork());  // too soon to look again
  EXPECT_EQ(requests, 0);

  answerAfter = 100;
  const auto answer = allowed.isOnAllowedNetwork();
  ASSERT_FALSE(answer);
  EXPECT_EQ(answer.error().code(), -53);
  EXPECT_EQ(requests, 20);
  ASSERT_EQ(errors.size(), 1u);
  EXPECT_EQ(errors[0].code(), -53);

  isStopping = true;
  EXPECT_TRUE(allowed.isOnAllowedNetwork());
  EXPECT_EQ(requests, 21);
}

}  // namespace
}  // namespace kiv
