#pragma once

#include <algorithm>
#include <iterator>
#include <mutex>
#include <type_traits>
#include <vector>

#include "core/base/Result.h"
#include "core/base/ThreadIfAllowed.h"
#include "core/base/WithinMemory.h"

namespace kiv {

// Does the same work for each item, on this thread and on others at the same time. Meant for requests to a storage
// location, which take long. Returns the values of the work, if it gives any, in the order of the items. After a
// failure no further item is begun, and its error is returned.
template <class Items, class Work>
auto inParallel(const Items& items, Work&& work, size_t mostThreads = 8) {
  using Value = typename std::invoke_result_t<Work&, decltype(*std::begin(items))>::value_type;
  constexpr bool givesValues = !std::is_void_v<Value>;
  Result<std::conditional_t<givesValues, std::vector<Value>, void>> result;
  if constexpr (givesValues) result->resize(std::size(items));
  auto next = std::begin(items);
  size_t begun = 0;
  std::mutex mutex;  // guards result, next and begun
  const auto workOff = [&] {
    std::unique_lock lock(mutex);
    while (result && next != std::end(items)) {
      const auto& item = *next++;
      [[maybe_unused]] const size_t index = begun++;
      lock.unlock();
      auto done = withinMemory([&] { return work(item); });
      lock.lock();
      if (!result) return;
      if (!done)
        result = fail(std::move(done).error());
      else if constexpr (givesValues)
        (*result)[index] = *std::move(done);
    }
  };
  {
    std::vector<std::jthread> threads;
    for (size_t i = 1; i < std::min(std::size(items), mostThreads); ++i) {
      threads.push_back(threadIfAllowed(workOff));
      if (!threads.back().joinable()) break;
    }
    workOff();
  }
  return result;
}

}  // namespace kiv
