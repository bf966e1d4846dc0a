#pragma once

#include <system_error>
#include <thread>
#include <utility>

#include "core/base/ZoLog.h"

namespace kiv {

// Starts a thread if the system allows one more. Containers and the "TasksMax" of a service limit them, and the
// exception of std::jthread would end the program. Without a thread the result is not joinable, and the caller does the
// work itself or does without.
template <class Work>
std::jthread threadIfAllowed(Work&& work) {
  try {
    return std::jthread(std::forward<Work>(work));
  } catch (const std::system_error& error) {
    LOG_WARN("no thread can be started now: {}", error.what());
    return {};
  }
}

}  // namespace kiv
