#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "kivagent/restore/SearchJob.h"

namespace kiv {

class KivServer;

// The one search that runs for clients: a new one ends the one before. Any thread.
class Search final {
 public:
  explicit Search(KivServer& server) : server_(server) {}

  Result<> start(const std::string& searchText);
  SearchJob::Results popResults();  // none, and not complete, without a search
  void cancel() { replace(nullptr); }

 private:
  void replace(std::shared_ptr<SearchJob> job);

  KivServer& server_;
  std::mutex mutex_;  // guards job_
  std::shared_ptr<SearchJob> job_;
};

}  // namespace kiv
