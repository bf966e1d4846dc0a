#include "kivagent/run/BackupPass.h"

#include "kivagent/run/FolderRecords.h"

namespace kiv {

BackupPass::BackupPass(Run& run, PreparedRun& prepared)
    : run(run), prepared(prepared), freeSpace(run, *prepared.slfs, prepared.plan.planUUID) {
  const auto rootNode = [](const auto& record) { return record ? record->node : nullptr; };
  std::vector<BackupWork> work;
  for (const auto& folder : prepared.folders) {
    const auto status = folder->source().statusOf("/");
    if (!status) {
      run.errors.errorOccurred(status.error(), *folder, "/", status);
      continue;
    }
    const auto latestNode = rootNode(folder->latestBackupRecord);
    auto& root = roots_[folder.get()];
    if (status->isDirectory()) {
      root = std::make_unique<TreeBackupItem>(*folder, nullptr, 0, status->isDataless(), latestNode,
                                              rootNode(folder->latestCompleteBackupRecord), folder->keptRoots);
      work.push_back(root.get());
    } else {
      if (status->isSymbolicLink())
        run.log.writeLine(folder->realLocalPath() + " is a link; what it leads to is not backed up");
      work.push_back(NodeBackupItem(*folder, nullptr, 0, *status, status->isDataless()));
    }
  }
  if (roots_.empty()) stack.finish();
  stack.push(std::move(work));
}

void BackupPass::folderDidFinish(BackupRunnerFolder& folder, std::shared_ptr<const Node> node) {
  const std::lock_guard lock(mutex_);
  const auto mounted = folder.checkMounted(folder.source().statusOf("/"));
  if (node && !mounted) run.errors.errorOccurred(mounted.error(), folder);
  // After a stop, all that was not read any more is missing in the node.
  if (node && mounted && !run.control.stopRequested()) finishFolder(run, prepared, folder, std::move(node));
  roots_.erase(&folder);
  if (roots_.empty()) stack.finish();
}

}  // namespace kiv
