#pragma once

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "core/base/WithinMemory.h"

namespace kiv {

// The most bytes that are read as one object. No backup set has longer objects, and an object that takes half of the
// memory could not be unpacked.
inline uint64_t longestObject() {
  return std::min<uint64_t>(2'000'000'000, mostMemory());
}

inline Result<> checkObjectLength(uint64_t length, std::string_view path) {
  if (length <= longestObject()) return {};
  return fail(posixError(EFBIG, path));
}

}  // namespace kiv
