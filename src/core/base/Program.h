#pragma once

#include <string_view>

#include "core/base/Settings.h"

namespace kiv {

// What a program knows of itself. The names of its log files begin with the identifier.
struct Program {
  std::string_view identifier, name;
  std::string_view version = settings::kVersion;
};

inline constexpr Program kKivAgent{"com.pellworth.KivAgent", "KivAgent"};
inline constexpr Program kKivMonitor{"com.pellworth.KivMonitor", "KivMonitor"};
inline constexpr Program kKivc{"com.pellworth.kivc", "kivc"};
inline constexpr Program kKivevicter{"com.pellworth.kivevicter", "kivevicter"};

}  // namespace kiv
