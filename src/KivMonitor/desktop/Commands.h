#pragma once

#include <cstdint>
#include <functional>

namespace kiv {

// What a person can choose in menu and window.
struct Commands {
  std::function<void()> openKiv, pause, resume, enterAppPassword;
  std::function<void(int64_t planDbId)> start, stop;
};

inline constexpr float kSoftText = 0.65F;  // how strong the lines below a name are, next to the name

}  // namespace kiv
