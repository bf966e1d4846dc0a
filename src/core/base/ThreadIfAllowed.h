#pragma once

#include <system_error>
#include <thread>
#include <utility>

#include "core/base/ZoLog.h"

namespace kiv {

// Where the system allows no more threads (a container, "TasksMax" of a service), std::jthread would end the program.
// This one is then not joinable, and its owner does without it, or does the work itself.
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
