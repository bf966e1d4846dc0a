#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "kivagent/restore/SearchJob.h"

namespace kiv {

class KivServer;

// One search for each client: a new one ends the one before. Any thread.
class Search final {
 public:
  explicit Search(KivServer& server) : server_(server) {}

  Result<> start(const std::string& clientUUID, const std::string& searchText);
  SearchJob::Results popResults(const std::string& clientUUID);  // without a search: none, and not complete
  void cancel(const std::string& clientUUID) { replace(clientUUID, nullptr); }

 private:
  void replace(const std::string& clientUUID, std::shared_ptr<SearchJob> job);

  KivServer& server_;
  std::mutex mutex_;  // guards jobs_
  // Oldest first, with their clients. Some clients never cancel their search, so only a few are kept.
  std::deque<std::pair<std::string, std::shared_ptr<SearchJob>>> jobs_;
};

}  // namespace kiv
