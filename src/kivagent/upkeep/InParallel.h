#pragma once

#include <algorithm>
#include <iterator>
#include <mutex>
#include <thread>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// Does the same work for each item, for several at a time, on threads of its own: requests to a storage location take
// long, and little else. Begins no more when one fails, which is then the answer.
template <class Items, class Work>
Result<> inParallel(const Items& items, Work&& work) {
  constexpr size_t kMostThreads = 8;
  std::mutex mutex;  // guards these two
  auto next = std::begin(items);
  Result<> result;
  const auto workOff = [&] {
    std::unique_lock lock(mutex);
    while (result && next != std::end(items)) {
      const auto& item = *next++;
      lock.unlock();
      auto done = work(item);
      lock.lock();
      if (!done && result) result = std::move(done);
    }
  };
  {
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < std::min<size_t>(std::size(items), kMostThreads); ++i) threads.emplace_back(workOff);
  }
  return result;
}

}  // namespace kiv
