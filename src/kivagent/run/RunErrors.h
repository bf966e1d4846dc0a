#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "kivagent/activity/ActivityErrorRecorder.h"
#include "kivagent/run/BackupRunnerFolder.h"
#include "kivagent/run/ErrorRouting.h"

namespace kiv {

struct Run;

// Every error that a run meets comes here: it is kept, logged or dropped, and may stop the run. Any thread.
class RunErrors final {
 public:
  explicit RunErrors(Run& run);  // whose errors these are

  // An error of the run as a whole.
  void errorOccurred(const Error& error, ErrorSubject subject = ErrorSubject::run);
  void errorOccurred(const Error& error, BackupRunnerFolder& folder);  // of the whole folder
  // An error of an item in a folder. The status is read after the error: if the item has vanished, there was no error.
  void errorOccurred(const Error& error, BackupRunnerFolder& folder, const std::string& relativePath,
                     const Result<FileStatus>& status, ErrorSubject subject = ErrorSubject::content);

  uint64_t count() const { return count_; }  // of the errors that were kept
  // The first error because of which nothing may be thinned or removed, if there is one.
  struct Obstacle {
    std::optional<std::string> localPath;  // of the item
    std::string description;
  };
  std::optional<Obstacle> obstacle() const;
  bool indexIsCorrupt() const { return indexIsCorrupt_; }
  // For an index that contradicts the storage location: the next run builds it anew, and stores again what is lost.
  void distrustIndex() { indexIsCorrupt_ = true; }
  ActivityErrorRecorder& recorder() { return recorder_; }

 private:
  void handle(const Error& error, ErrorContext context, BackupRunnerFolder* folder,
              const std::optional<std::string>& relativePath, bool pathIsDirectory);

  Run& run_;
  ActivityErrorRecorder recorder_;
  std::atomic<uint64_t> count_ = 0;
  std::atomic<bool> indexIsCorrupt_ = false, loggedAbort_ = false, wroteDatalessHint_ = false;
  mutable std::mutex mutex_;  // guards the obstacle
  std::optional<Obstacle> obstacle_;
};

}  // namespace kiv
