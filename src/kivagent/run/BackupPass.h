#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "kivagent/activity/WorkStack.h"
#include "kivagent/run/FreeSpace.h"
#include "kivagent/run/NodeBackupItem.h"
#include "kivagent/run/PreparedRun.h"
#include "kivagent/run/TreeBackupItem.h"

namespace kiv {

// The walk over all folders of a run: what its workers share. Ends when every folder has its record.
class BackupPass final {
 public:
  BackupPass(Run& run, PreparedRun& prepared);

  // The root of a folder is done; it has no node when it could not be read.
  void folderDidFinish(BackupRunnerFolder& folder, std::shared_ptr<const Node> node);

  struct Root {
    FileStatus status;                          // when the pass began
    std::unique_ptr<TreeBackupItem> directory;  // null when the folder is a file
  };
  // The roots of all folders that are not done. To be called only while no worker runs.
  const std::map<BackupRunnerFolder*, Root>& unfinishedRoots() const { return roots_; }

  Run& run;
  PreparedRun& prepared;
  WorkStack<BackupWork> stack;
  FreeSpace freeSpace;

 private:
  bool isStillMounted(BackupRunnerFolder& folder);

  std::mutex mutex_;  // held while a folder gets its record
  std::map<BackupRunnerFolder*, Root> roots_;
};

}  // namespace kiv
