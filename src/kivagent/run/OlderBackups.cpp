#include "kivagent/run/OlderBackups.h"

#include "core/base/Text.h"
#include "kivagent/run/BackupItemWorker.h"
#include "kivagent/run/KeptFiles.h"

namespace kiv {

static NodeVersions completeRoots(BackupItemWorker& worker, const std::string& folderUUID) {
  NodeVersions roots;
  const PreparedRun& prepared = worker.prepared();
  const auto paths =
      prepared.index->reverseChronoBackupRecordRelativePathsForBackupFolderUUID(folderUUID, WhichRecords::readable);
  for (const std::string& path : paths.value_or(std::vector<std::string>())) {
    const auto record = prepared.backupRecordReader->backupRecordWithRelativePath(path, &worker.runState().control);
    if (record && record->isComplete && record->node) addOlderVersion(roots, record->node);
  }
  return roots;
}

OlderBackups::Directory OlderBackups::directory(BackupItemWorker& worker, const BackupRunnerFolder& folder,
                                                const std::string& relativePath) {
  const std::lock_guard lock(mutex_);
  if (!roots_) roots_ = completeRoots(worker, folder.uuid());
  const std::string path = slashed(relativePath);
  for (const auto& root : *roots_) {
    Directory found{root, tree(worker, root)};
    for (size_t start = 1; found.tree && start < path.size();) {
      const size_t end = path.find('/', start);
      found.node = found.tree->childNodeWithName(path.substr(start, end - start));
      found.tree = tree(worker, found.node);
      start = end + 1;
    }
    if (found.tree && worker.checkIndexed(lastPathComponent(relativePath), found.node, folder)) return found;
  }
  return {};
}

std::shared_ptr<const Tree> OlderBackups::tree(BackupItemWorker& worker, const std::shared_ptr<const Node>& node) {
  if (!node || !node->isTree()) return nullptr;
  const auto [known, isNew] = trees_.try_emplace(node->treeBlobLoc->description());
  if (isNew) known->second = worker.tree(*node).value_or(nullptr);
  return known->second;
}

}  // namespace kiv
