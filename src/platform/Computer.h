#pragma once

#include <optional>
#include <string>

namespace kiv {

// Facts about the machine. Any thread.
struct Computer {
  static std::string name();  // "unknown-computer-name" when it has none

  // A number that stays the same for one installation of the system and reveals nothing else about it, because it is
  // sent to services. Absent when the system has no machine identifier.
  static std::optional<std::string> serialNumber();

  // Identifies the hardware, which tells a copied installation from the original. Empty when the system doesn't say.
  static std::string hardwareNumber();

  static bool isOnBatteryPower(const std::string& supplies = "/sys/class/power_supply");
};

}  // namespace kiv
