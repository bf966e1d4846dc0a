#pragma once

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "core/base/WithinMemory.h"

namespace kiv {

// Of what is read as a whole. No backup set has longer objects, and one that takes half of the memory could not be
// unpacked.
inline uint64_t longestObject() {
  return std::min<uint64_t>(2'000'000'000, mostMemory());
}

inline Result<> checkObjectLength(uint64_t length, std::string_view path) {
  if (length <= longestObject()) return {};
  return fail(posixError(EFBIG, path));
}

}  // namespace kiv
