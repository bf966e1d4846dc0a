#pragma once

#include <cerrno>
#include <new>
#include <type_traits>
#include <utility>

#include "core/base/Result.h"

namespace kiv {

// Work that needs more memory than there is fails, and ends neither its thread nor the program. For what stands between
// a job and data from elsewhere, which may be as large as somebody likes.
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

}  // namespace kiv
