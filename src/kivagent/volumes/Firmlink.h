#pragma once

#include <set>
#include <string>

namespace kiv {

// Directories that the system itself joins to another volume. macOS has them, Linux has none.
struct Firmlink {
  static std::set<std::string> firmlinks() { return {}; }
};

}  // namespace kiv
