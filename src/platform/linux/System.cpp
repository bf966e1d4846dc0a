#include "platform/System.h"

#include <fstream>

namespace kiv {

Result<std::string> System::productVersion(const std::string& releaseFile) {
  constexpr std::string_view kErrorDomain = "SystemErrorDomain", kKey = "PRETTY_NAME=";
  std::ifstream file(releaseFile);
  if (!file) return fail(kErrorDomain, -1, "failed to parse " + releaseFile);
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(kKey)) continue;
    line.erase(0, kKey.size());
    std::erase_if(line, [](char c) { return c == '"' || c == '\''; });
    if (!line.empty()) return line;
  }
  return fail(kErrorDomain, -1, "ProductVersion not found in " + releaseFile);
}

}  // namespace kiv
