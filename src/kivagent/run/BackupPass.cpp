#include "kivagent/run/BackupPass.h"

#include "kivagent/run/FolderRecords.h"

namespace kiv {

BackupPass::BackupPass(Run& run, PreparedRun& prepared)
    : run(run), prepared(prepared), freeSpace(run, *prepared.slfs, prepared.plan.planUUID) {
  const auto rootNode = [](const auto& record) { return record ? record->node : nullptr; };
  std::vector<BackupWork> work;
  for (const auto& folder : prepared.folders) {
    const auto status = folder->source().status("/");
    if (!status) {
      run.errors.errorOccurred(status.error(), *folder, "/");
      continue;
    }
    const auto latestNode = rootNode(folder->latestBackupRecord);
    Root& root = roots_[folder.get()];
    root.status = *status;
    if (status->isDirectory()) {
      root.directory = std::make_unique<TreeBackupItem>(*folder, nullptr, 0, latestNode,
                                                        rootNode(folder->latestCompleteBackupRecord));
      work.push_back(root.directory.get());
    } else {
      work.push_back(NodeBackupItem(*folder, nullptr, 0, *status));
    }
  }
  if (roots_.empty()) stack.finish();
  stack.push(std::move(work));
}

void BackupPass::folderDidFinish(BackupRunnerFolder& folder, std::shared_ptr<const Node> node) {
  const std::lock_guard lock(mutex_);
  // After a stop, all that was not read any more is missing in the node.
  if (node && !run.control.stopRequested() && isStillMounted(folder))
    finishFolder(run, prepared, folder, std::move(node));
  roots_.erase(&folder);
  if (roots_.empty()) stack.finish();
}

// A volume that goes leaves an empty directory behind, which must not become the folder's newest record.
bool BackupPass::isStillMounted(BackupRunnerFolder& folder) {
  const auto status = folder.source().status("/");
  if (status && status->isOnMountOf(roots_.at(&folder).status)) return true;
  run.errors.errorOccurred(Error(RunControl::errorDomain, -35, "Volume not mounted"), folder);
  return false;
}

}  // namespace kiv
