#include "kivagent/run/AllowedNetworks.h"

#include <algorithm>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "BackupRunnerErrorDomain";
constexpr int64_t kNoNetworkName = -53;
}  // namespace

AllowedNetworks::AllowedNetworks(const BackupPlan& plan, Sources sources) : plan_(plan), sources_(std::move(sources)) {}

Result<> AllowedNetworks::isStillOnAllowedNetwork() {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock || std::chrono::steady_clock::now() < nextLook_) return {};
  auto answer = isOnAllowedNetwork();
  nextLook_ = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  return answer;
}

Result<> AllowedNetworks::isOnAllowedNetwork() const {
  const bool hasWiFiRules = plan_.includeWiFiNetworks || !plan_.excludedWiFiNetworkNames.empty();
  const bool hasInterfaceRules = plan_.includeNetworkInterfaces || !plan_.excludedNetworkInterfaces.empty();
  if (!hasWiFiRules && !hasInterfaceRules) return {};

  const auto set = sources_.networkInterfaceSet();
  if (!set) {
    LOG_ERROR("failed to get network interface set: {}", set.error());
    return {};
  }
  // On a cable, every network is allowed by the rules for Wi-Fi.
  if (hasWiFiRules && set->isWiFiActive()) TRY(checkWiFi());
  if (hasInterfaceRules) TRY(checkInterfaces(*set));
  return {};
}

Result<> AllowedNetworks::checkWiFi() const {
  auto name = sources_.currentWiFiNetworkName();
  if (!name) name = sources_.cachedWiFiSSID();
  for (int tries = 20; !name && tries > 0 && sources_.requestWiFiSSIDFromDelegate(); --tries) {
    LOG_DEBUG("requesting wifi network name from delegate");
    if (!sources_.wait(std::chrono::seconds(1))) return {};
    name = sources_.cachedWiFiSSID();
  }
  if (!name) {
    sources_.errorOccurred(
        Error(kErrorDomain, kNoNetworkName,
              "Kiv can't find out the name of the current WiFi network, which it needs to apply your backup plan's "
              "rules to enable/disable backups on specific WiFi networks."));
    return fail(kErrorDomain, kNoNetworkName,
                "The name of the WiFi network is unknown. Please choose network interfaces in place of WiFi networks "
                "in the backup's settings.");
  }
  LOG_DEBUG("isOnAllowedNetwork: current wifi network name: {}", *name);

  const bool isListed = std::ranges::any_of(plan_.excludedWiFiNetworkNames,
                                            [&](const auto& listed) { return equalIgnoringCase(listed, *name); });
  if (isListed == plan_.includeWiFiNetworks) return {};
  return fail(kErrorDomain, -1,
              fmt::format("Connected to WiFi network '{}' which is {} in the backup's settings.", *name,
                          plan_.includeWiFiNetworks ? "not included" : "excluded"));
}

Result<> AllowedNetworks::checkInterfaces(const NetworkInterfaceSet& set) const {
  for (const NetworkInterface* connected : {set.primaryIPV4Interface(), set.primaryIPV6Interface()}) {
    if (!connected) continue;
    LOG_DEBUG("connected to interface: {}", connected->bsdName);
    const auto listed =
        std::ranges::find(plan_.excludedNetworkInterfaces, connected->bsdName, &NetworkInterface::bsdName);
    if (listed == plan_.excludedNetworkInterfaces.end()) continue;
    if (plan_.includeNetworkInterfaces) return {};
    return fail(kErrorDomain, -1,
                fmt::format("Connected to network interface '{}' which is excluded in the backup's settings.",
                            listed->displayName.empty() ? listed->bsdName : listed->displayName));
  }
  if (!plan_.includeNetworkInterfaces) return {};
  return fail(kErrorDomain, -1, "Not connected to a network interface which is included in the backup's settings.");
}

}  // namespace kiv
