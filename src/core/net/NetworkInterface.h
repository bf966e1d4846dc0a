#pragma once

#include <compare>
#include <string>

#include "core/base/Json.h"

namespace kiv {

// A network interface, as plans name it in their network rules. A text that is not known is empty.
struct NetworkInterface {
  static constexpr std::string_view kWiFiType = "IEEE80211";

  std::string bsdName;  // "eth0"
  std::string displayName;
  std::string interfaceType;

  auto operator<=>(const NetworkInterface&) const = default;
  bool isWiFi() const { return interfaceType == kWiFiType; }

  Json toJSON() const;
  static NetworkInterface fromJSON(const Json& json);
};

}  // namespace kiv
