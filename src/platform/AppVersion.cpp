#include "platform/AppVersion.h"

#include <fmt/format.h>

#include <charconv>

namespace kiv {

Result<AppVersion> AppVersion::fromString(std::string_view text) {
  AppVersion version;
  const char* const end = text.data() + text.size();
  const auto major = std::from_chars(text.data(), end, version.majorVersion);
  if (major.ec == std::errc() && major.ptr != end && *major.ptr == '.' &&
      std::from_chars(major.ptr + 1, end, version.minorVersion).ec == std::errc())
    return version;
  return fail("AppVersionErrorDomain", -1, fmt::format("major version not found in '{}'", text));
}

std::string AppVersion::description() const {
  return fmt::format("{}.{}", majorVersion, minorVersion);
}

}  // namespace kiv
