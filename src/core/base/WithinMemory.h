#pragma once

#include <cerrno>
#include <cstdint>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

#include "core/base/Result.h"

namespace kiv {

// Runs work and turns a lack of memory into an error, which ends neither the thread nor the program. For work on data
// from elsewhere, which may have any size.
template <class Work>
auto withinMemory(Work&& work) {
  using Value = std::invoke_result_t<Work>;
  std::conditional_t<std::is_void_v<Value>, Result<>, Value> result;
  try {
    if constexpr (std::is_void_v<Value>)
      std::forward<Work>(work)();
    else
      result = std::forward<Work>(work)();
  } catch (const std::bad_alloc&) {
    result = fail(posixError(ENOMEM, "given up"));
  }
  return result;
}

// What this process may use, in bytes: the machine's memory, or less in a container. `root` is for tests.
uint64_t physicalMemory(const std::string& root = "");

// Linux grants more memory than there is, and kills the process that uses it. So nothing takes more than half.
inline uint64_t mostMemory() {
  static const uint64_t half = physicalMemory() / 2;
  return half;
}
// To be asked before decoding data that can grow from a few megabytes to gigabytes.
inline bool fitsInMemory(uint64_t bytes) {
  return bytes <= mostMemory();
}

}  // namespace kiv
