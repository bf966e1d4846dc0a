/*
 * Reads the computer's name, identifying numbers and power state from the system and from small
 * files, of which only the first word counts. A file that is missing or unreadable gives an empty
 * word, which the callers treat as "not known".
 */
#include "platform/Computer.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "core/crypto/Encoding.h"
#include "core/crypto/HMAC.h"

namespace kiv {
namespace {

std::string firstWord(const std::filesystem::path& file) {
  std::string word;
  std::ifstream(file) >> word;
  return word;
}

}  // namespace

std::string Computer::name() {
  // A name that is cut may lack its terminating zero; the byte held back supplies it.
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0 || !*name) return "unknown-computer-name";
  return name;
}

std::optional<std::string> Computer::serialNumber() {
  const std::string machine = firstWord("/etc/machine-id");
  if (machine.size() != 32) return std::nullopt;  // empty or "uninitialized" until the system has one
  const auto signature = hmacSHA256(bytesOf(machine), {bytesOf("kiv serial number")});
  // 16 of the 32 bytes, which make 32 hex digits.
  return hexStringWithData(ByteView(signature).first(16));
}

std::string Computer::hardwareNumber() {
  const std::string number = firstWord("/sys/class/dmi/id/product_uuid");
  return number.empty() ? firstWord("/proc/device-tree/serial-number") : number;
}

bool Computer::isOnBatteryPower(const std::string& supplies) {
  bool hasBattery = false;
  std::error_code error;
  // A directory that cannot be opened gives the end at once, hence false.
  for (std::filesystem::directory_iterator supply(supplies, error), end; supply != end; supply.increment(error)) {
    const std::string type = firstWord(supply->path() / "type");
    if ((type == "Mains" || type == "USB") && firstWord(supply->path() / "online") == "1") return false;
    if (type == "Battery" && firstWord(supply->path() / "scope") != "Device") hasBattery = true;  // not a mouse's
  }
  return hasBattery;
}

}  // namespace kiv
