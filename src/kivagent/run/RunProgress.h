#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "kivagent/run/RunControl.h"
#include "model/Activity.h"

namespace kiv {

// What a run is doing.
enum class RunPhase {
  idle,
  starting,
  checkingReachability,
  migratingSnapshots,
  migratingCommits,
  convertingRecord,
  creatingSnapshot,
  backingUp,
  cleaningUp,
  rebuildingIndex,
  extendingLocks,
  applyingRetention,
  compactingIndex,
};

// How far a run is. Workers count here; the reporting thread makes an activity of it. Any thread.
class RunProgress final {
 public:
  std::atomic<RunPhase> phase = RunPhase::starting;
  std::atomic<bool> validating = false;
  std::atomic<bool> calculating = false;

  std::atomic<uint64_t> bytesScanned = 0, filesScanned = 0;
  std::atomic<uint64_t> bytesUploaded = 0, filesUploaded = 0;
  std::atomic<std::chrono::steady_clock::time_point> lastUpload{};  // when the last bytes were sent
  std::atomic<uint64_t> totalBytes = 0, totalFiles = 0;             // counted ahead of the backup
  std::atomic<uint64_t> datalessFilesSkipped = 0;
  std::atomic<uint64_t> itemsVanished = 0;  // after they were listed
  std::atomic<uint64_t> itemsMigrated = 0;
  std::atomic<uint64_t> itemsLoaded = 0, recordsLoaded = 0, recordsToLoad = 0;  // into the index
  std::atomic<uint64_t> locksExtended = 0;

  // A file whose data are being read, from here to the end of the object.
  class Upload {
   public:
    Upload(RunProgress& progress, std::string path, uint64_t size);
    ~Upload();
    Upload(const Upload&) = delete;

   private:
    friend RunProgress;
    RunProgress& progress_;
    const std::string path_;
    const uint64_t size_;
  };

  // Fills in all that changes while the run goes on.
  void describe(Activity& activity, const RunControl& control) const;

 private:
  std::string message(const RunControl& control) const;
  std::optional<std::string> largestUpload() const;

  mutable std::mutex mutex_;            // guards uploads_
  std::vector<const Upload*> uploads_;  // one for each worker at most
};

}  // namespace kiv
