#pragma once

#include <map>
#include <string>

#include "core/net/NetworkInterface.h"

namespace kiv {

// The computer's network interfaces at one moment; platform/NetworkState.h takes the snapshot.
struct NetworkInterfaceSet {
  std::map<std::string, NetworkInterface> networkInterfaces;  // by BSD name
  std::string primaryIPV4Name;                                // carries the default route; empty when there is none
  std::string primaryIPV6Name;

  const NetworkInterface* primaryIPV4Interface() const { return find(primaryIPV4Name); }
  const NetworkInterface* primaryIPV6Interface() const { return find(primaryIPV6Name); }
  bool isWiFiActive() const {
    const auto isWiFi = [](const NetworkInterface* interface) { return interface && interface->isWiFi(); };
    return isWiFi(primaryIPV4Interface()) || isWiFi(primaryIPV6Interface());
  }

 private:
  const NetworkInterface* find(const std::string& name) const {
    const auto found = networkInterfaces.find(name);
    return found == networkInterfaces.end() ? nullptr : &found->second;
  }
};

}  // namespace kiv
