#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "kivagent/run/DatalessHelperLauncher.h"

namespace kiv {

// Gives back the space of files that were only in the cloud until a run read them. From the first file on, a thread
// evicts every few seconds what was added. Failures are logged: the file keeps its space, and the backup is none the
// worse.
class DatalessFileEvictor final {
 public:
  explicit DatalessFileEvictor(const std::string& program) : launcher_(program) {}

  void enqueueLocalPath(std::string path);  // any thread
  void waitForCompletion();                 // evicts the rest; no paths may be added after that

 private:
  void work(const std::stop_token& end);
  void flush();

  const DatalessHelperLauncher launcher_;
  std::mutex mutex_;  // guards paths_ and the start of thread_
  DatalessHelperLauncher::Paths paths_;
  std::jthread thread_;  // last: it uses all the others
};

}  // namespace kiv
