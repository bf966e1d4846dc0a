#pragma once

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "core/base/Result.h"
#include "platform/System.h"

namespace kiv {

// Of what is read as a whole. No backup set has longer objects, and one that takes half of the memory could not be
// unpacked.
inline uint64_t longestObject() {
  static const uint64_t most = std::min<uint64_t>(2'000'000'000, System::physicalMemory() / 2);
  return most;
}

inline Result<> checkObjectLength(uint64_t length, std::string_view path) {
  if (length <= longestObject()) return {};
  return fail(posixError(EFBIG, path));
}

}  // namespace kiv
