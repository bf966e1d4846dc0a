#pragma once

#include <optional>
#include <string>

#include "core/base/Json.h"
#include "core/base/Text.h"

namespace kiv {

// A text in one of version 5's property lists, where texts are escaped twice.
inline std::optional<std::string> kiv5Text(const Json& plist, std::string_view key) {
  const auto text = json::text(plist, key);
  return text ? std::optional(xmlUnescaped(*text)) : std::nullopt;
}

}  // namespace kiv
