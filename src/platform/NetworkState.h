#pragma once

#include <optional>
#include <string>

#include "core/base/Result.h"
#include "core/net/NetworkInterfaceSet.h"

namespace kiv {

// What the system knows of its networks, read afresh at every call. Any thread.
struct NetworkState {
  static Result<NetworkInterfaceSet> networkInterfaceSet(const std::string& tables = "/proc/net");

  // Absent when there is no Wi-Fi connection or its driver doesn't tell.
  static std::optional<std::string> currentWiFiNetworkName();

  // False only when the system is sure that no route leads to the host. Nothing is sent to it.
  static bool hostIsReachable(const std::string& hostname);

  // This computer's own address on the way to the host, as a number. Absent when none is known.
  static std::optional<std::string> localAddressTowards(const std::string& hostname);

  struct ByteCounts {
    uint64_t in = 0;
    uint64_t out = 0;
  };
  // The bytes of all interfaces since they came up, loopback included.
  static Result<ByteCounts> networkBytes(const std::string& tables = "/proc/net");
};

}  // namespace kiv
