#include "kivagent/run/RunProgress.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/base/Text.h"

namespace kiv {

RunProgress::Upload::Upload(RunProgress& progress, std::string path, uint64_t size)
    : progress_(progress), path_(std::move(path)), size_(size) {
  const std::lock_guard lock(progress_.mutex_);
  progress_.uploads_.push_back(this);
}

RunProgress::Upload::~Upload() {
  const std::lock_guard lock(progress_.mutex_);
  std::erase(progress_.uploads_, this);
}

std::optional<std::string> RunProgress::largestUpload() const {
  const std::lock_guard lock(mutex_);
  const auto largest = std::ranges::max_element(uploads_, {}, [](const Upload* upload) { return upload->size_; });
  if (largest == uploads_.end()) return std::nullopt;
  return (*largest)->path_;
}

static std::string count(uint64_t number, std::string_view what) {
  return fmt::format("{} {}{}", number, what, plural(number));
}

std::string RunProgress::message(const RunControl& control) const {
  if (control.stopRequested()) return "Stopping";
  switch (phase) {
    case RunPhase::idle:
      return "Idle";
    case RunPhase::starting:
      return validating ? "Backing up and validating" : "Caching existing backup metadata (this may take a while)";
    case RunPhase::checkingReachability:
      return "Checking whether storage location is reachable";
    case RunPhase::migratingSnapshots: {
      const std::string text = "Creating pointers to Kiv 6 backup data (one-time operation)";
      return itemsMigrated == 0 ? text : fmt::format("{}: {}", text, count(itemsMigrated, "item"));
    }
    case RunPhase::migratingCommits:
      return itemsMigrated == 0
                 ? "Creating backup records from Kiv 5 data"
                 : "Creating pointers to Kiv 5 data (one-time operation): " + count(itemsMigrated, "item");
    case RunPhase::convertingRecord:
      return "Creating Kiv 7 backup record from Kiv 5 data (one-time operation)";
    case RunPhase::creatingSnapshot:
      return "Creating filesystem snapshot";
    case RunPhase::backingUp: {
      if (control.isPaused()) {
        const auto reason = control.pauseReason();
        return reason && !reason->empty() ? *reason : "Paused";
      }
      const std::string text = validating ? "Backing up and validating" : "Backing up";
      return calculating ? text + "; calculating totals" : text;
    }
    case RunPhase::cleaningUp:
      return "Cleaning up";
    case RunPhase::rebuildingIndex: {
      const std::string text = "Initializing database from existing backup data";
      const uint64_t items = itemsLoaded, loaded = recordsLoaded, all = recordsToLoad;
      if (items == 0) return text + " (one-time activity; this may take a while)";
      if (all == 0) return fmt::format("{} ({} loaded)", text, count(items, "item"));
      return fmt::format("{} ({} of {} and {} loaded)", text, loaded, count(all, "backup record"),
                         count(items, "item"));
    }
    case RunPhase::extendingLocks:
      return locksExtended == 0 ? "Extending locks on existing data"
                                : fmt::format("Extending locks on existing data ({})", locksExtended.load());
    case RunPhase::applyingRetention:
      return "Applying retention rules";
    case RunPhase::compactingIndex:
      return "Compacting internal database (this may take a while)";
  }
  return "Unknown";
}

void RunProgress::describe(Activity& activity, const RunControl& control) const {
  activity.updatedDate = now();
  activity.message = activity.finishedDate ? "Idle" : message(control);
  activity.countOfBytes = bytesScanned;
  activity.countOfFiles = filesScanned;
  activity.countOfBytesUploaded = bytesUploaded;
  activity.countOfFilesUploaded = filesUploaded;
  if (phase == RunPhase::cleaningUp || phase == RunPhase::compactingIndex) {
    activity.totalBytes = activity.countOfBytes;
    activity.totalFiles = activity.countOfFiles;
    activity.currentFile.reset();
  } else {
    activity.totalBytes = calculating ? std::nullopt : std::optional<uint64_t>(totalBytes);
    activity.totalFiles = calculating ? std::nullopt : std::optional<uint64_t>(totalFiles);
    activity.currentFile = largestUpload();
  }
  activity.aborted = control.stopRequested();
  activity.abortReason = control.stopReason();
  activity.pauseReason = control.pauseReason();
}

}  // namespace kiv
