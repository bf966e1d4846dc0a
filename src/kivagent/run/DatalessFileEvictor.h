#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "core/base/ThreadIfAllowed.h"
#include "kivagent/run/DatalessHelperLauncher.h"

namespace kiv {

// Gives back the space of files that were only in the cloud until a run read them. Every few seconds, its thread evicts
// the files that were added. Failures are logged: the file keeps its space, and the backup is none the worse.
class DatalessFileEvictor final {
 public:
  explicit DatalessFileEvictor(const std::string& program)
      : launcher_(program), thread_(threadIfAllowed([this](const std::stop_token& end) { work(end); })) {}

  void enqueueLocalPath(std::string path);  // any thread
  void waitForCompletion();                 // evicts the rest; no paths may be added after that

 private:
  void work(const std::stop_token& end);
  void flush();

  const DatalessHelperLauncher launcher_;
  std::mutex mutex_;  // guards paths_
  DatalessHelperLauncher::Paths paths_;
  std::jthread thread_;  // last: it uses all the others
};

}  // namespace kiv
