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

  // Called when the root of a folder is done. `node` is null if the folder could not be read.
  void folderDidFinish(BackupRunnerFolder& folder, std::shared_ptr<const Node> node);

  // The roots of the folders that are not done, by folder; null for a folder that is a file.
  using Roots = std::map<BackupRunnerFolder*, std::unique_ptr<TreeBackupItem>>;
  const Roots& unfinishedRoots() const { return roots_; }  // to be called only while no worker runs

  Run& run;
  PreparedRun& prepared;
  WorkStack<BackupWork> stack;
  FreeSpace freeSpace;

 private:
  bool readAgainIfNeeded(BackupRunnerFolder& folder, const std::shared_ptr<const Node>& node);

  std::mutex mutex_;  // held while a folder gets its record
  Roots roots_;
};

}  // namespace kiv
