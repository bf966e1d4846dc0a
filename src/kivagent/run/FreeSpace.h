#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <set>
#include <string>

#include "kivagent/run/Run.h"

namespace kiv {

// Whether the storage location has room for more. Asked by the workers for each directory; asks the storage location
// every two minutes. Once space has run out, it has for the rest of the run.
class FreeSpace final {
 public:
  static constexpr uint64_t kLeast = 1'000'000'000;

  FreeSpace(Run& run, const StorageLocationFS& slfs, const std::string& planUUID)
      : run_(run), slfs_(slfs), relativePath_("/" + planUUID) {}

  // If not, the folder's record says so: it is not complete in truth.
  bool isEnoughFor(BackupRunnerFolder& folder);

 private:
  void check();

  static constexpr std::chrono::seconds kInterval{120};

  Run& run_;
  const StorageLocationFS& slfs_;
  const std::string relativePath_;
  std::atomic<bool> hasRunOut_ = false;
  std::mutex mutex_;  // held by the thread that asks; guards what follows
  std::chrono::steady_clock::time_point nextCheck_;
  std::set<BackupRunnerFolder*> toldFolders_;
};

}  // namespace kiv
