#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "core/net/NetworkInterfaceSet.h"
#include "model/BackupPlan.h"
#include "platform/NetworkState.h"

namespace kiv {

// Whether this computer is on a network on which a plan may back up. A run has one; any of its threads may ask.
class AllowedNetworks final {
 public:
  // Where the answers come from. If the system withholds the name of the Wi-Fi network, a client may know it.
  struct Sources {
    std::function<bool(std::chrono::nanoseconds)> wait;  // false: the run stops
    std::function<void(const Error&)> errorOccurred;     // for the run's list of errors
    std::function<std::optional<std::string>()> cachedWiFiSSID = [] { return std::nullopt; };
    std::function<bool()> requestWiFiSSIDFromDelegate = [] { return false; };  // false: there are no clients
    std::function<std::optional<std::string>()> currentWiFiNetworkName = NetworkState::currentWiFiNetworkName;
    std::function<Result<NetworkInterfaceSet>()> networkInterfaceSet = [] {
      return NetworkState::networkInterfaceSet();
    };
  };

  AllowedNetworks(const BackupPlan& plan, Sources sources);

  // Looks now, and may wait 20 seconds for a client. The error says why the network is not allowed.
  Result<> isOnAllowedNetwork() const;
  // Cheap enough to be asked all the time: looks once in ten seconds, on one thread, and says yes in between.
  Result<> isStillOnAllowedNetwork();

 private:
  Result<> checkWiFi() const;
  Result<> checkInterfaces(const NetworkInterfaceSet& set) const;

  const BackupPlan plan_;
  const Sources sources_;
  std::mutex mutex_;  // held by the thread that looks; guards nextLook_
  std::chrono::steady_clock::time_point nextLook_;
};

}  // namespace kiv
