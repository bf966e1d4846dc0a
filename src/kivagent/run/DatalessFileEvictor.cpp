#include "kivagent/run/DatalessFileEvictor.h"

#include "core/base/Sleep.h"
#include "core/base/ThreadIfAllowed.h"

namespace kiv {

void DatalessFileEvictor::enqueueLocalPath(std::string path) {
  const std::lock_guard lock(mutex_);
  paths_.push_back(std::move(path));
  if (!thread_.joinable()) thread_ = threadIfAllowed([this](const std::stop_token& end) { work(end); });
}

void DatalessFileEvictor::waitForCompletion() {
  thread_ = {};
  flush();
}

void DatalessFileEvictor::work(const std::stop_token& end) {
  while (sleepUntil(end, std::chrono::steady_clock::now() + std::chrono::seconds(3))) flush();
}

void DatalessFileEvictor::flush() {
  DatalessHelperLauncher::Paths paths;
  {
    const std::lock_guard lock(mutex_);
    paths.swap(paths_);
  }
  if (!paths.empty()) launcher_.evictPaths(paths);
}

}  // namespace kiv
