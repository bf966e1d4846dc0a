#include "kivagent/run/BackupPass.h"

#include <algorithm>
#include <filesystem>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/run/FolderRecords.h"

namespace kiv {

static constexpr int kMostTimesReadAgain = 5;

// Whether the link leads into another folder of the plan, as "/bin" does where "/usr" is one.
static bool leadsToBackedUpPlace(const std::string& link, const PreparedRun& prepared) {
  std::error_code error;
  const std::string place = std::filesystem::canonical(link, error);
  return !error && std::ranges::any_of(prepared.folders,
                                       [&](const auto& folder) { return isAtOrBelow(place, folder->realLocalPath()); });
}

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
    // Users who move a folder to a larger disk may leave a link in its place. A record of the link alone would be the
    // newest, and the records with the files would be thinned away.
    const bool hadFiles = latestNode && !S_ISLNK(latestNode->mac_st_mode);
    if (status->isSymbolicLink() && (hadFiles || !leadsToBackedUpPlace(folder->realLocalPath(), prepared))) {
      const Error error(RunControl::errorDomain, -1,
                        "It is a link, and what that leads to is not backed up. Please choose the place to which it "
                        "leads in the backup plan.");
      run.errors.errorOccurred(error, *folder, "/", status, hadFiles ? ErrorSubject::content : ErrorSubject::plan);
      if (hadFiles) continue;
    }
    auto& root = roots_[folder.get()];
    if (status->isDirectory()) {
      root = std::make_unique<TreeBackupItem>(*folder, nullptr, 0, status->isDataless(), latestNode,
                                              rootNode(folder->latestCompleteBackupRecord), folder->keptRoots);
      work.push_back(root.get());
    } else {
      work.push_back(NodeBackupItem(*folder, nullptr, 0, *status, status->isDataless()));
    }
  }
  if (roots_.empty()) stack.finish();
  stack.push(std::move(work));
}

void BackupPass::folderDidFinish(BackupRunnerFolder& folder, std::shared_ptr<const Node> node) {
  const std::lock_guard lock(mutex_);
  const auto same = folder.checkSame();
  if (node && !same) run.errors.errorOccurred(same.error(), folder, "/", fail(same.error()));
  // After a stop, all that was not read any more is missing in the node.
  const bool isRead = node && same && !run.control.stopRequested();
  if (isRead && readAgainIfNeeded(folder, node)) return;
  folder.mountPointInUse = nullptr;
  if (isRead) finishFolder(run, prepared, folder, std::move(node));
  roots_.erase(&folder);
  if (roots_.empty()) stack.finish();
}

// A directory that is moved while its folder is read may be missed: from a place that was not read yet to one that was.
// So the folder is read once more, but only where such directories are now.
bool BackupPass::readAgainIfNeeded(BackupRunnerFolder& folder, const std::shared_ptr<const Node>& node) {
  if (!roots_.at(&folder)) return false;  // a file
  const ChangedDirSet moved = run.environment.fileChanges.takeMovedDirs(run.planDbId());
  for (const auto& [each, root] : roots_) each->movedDirs.unionChangedDirSet(moved);
  const std::string& path = folder.realLocalPath();
  std::error_code error;
  const std::string realPath = std::filesystem::canonical(path, error);  // the path may lead through links
  ChangedDirSet places = std::exchange(folder.movedDirs, {}).seenFrom(path, error ? path : realPath);
  const bool anyWasMoved = places.realPathIsChanged(path);
  places.unionChangedDirSet(folder.takeVanishedDirs());
  // Unchanged files may need a pack that was found to be gone only after the run had passed them.
  const size_t lostPacks = prepared.writer->countOfLostPacks();
  const bool mayLackData = folder.countOfLostPacks < lostPacks && !run.validates();
  if (mayLackData) places.addSubtreeRealPath(path);
  if (!places.realPathIsChanged(path)) return false;
  if (folder.timesReadAgain++ == kMostTimesReadAgain) {
    const Error error(RunControl::errorDomain, -1,
                      "Directories in it were renamed or moved all the time, so that some files may be missing");
    if (anyWasMoved) run.errors.errorOccurred(error, folder, "/", fail(error));
    return false;
  }
  if (const auto saved = saveInProgressBackupRecord(run, prepared, folder, node); !saved) {
    run.errors.errorOccurred(saved.error(), folder);
    return false;
  }
  if (mayLackData)
    run.log.writeLine(path +
                      ": Backed up data are gone from the storage location; files that need them are stored again");
  folder.countOfLostPacks = lostPacks;
  LOG_INFO("reading {} again where directories were moved or data are lost: {}", path, places.description());
  folder.placesToReadAgain = std::move(places);
  std::vector<std::shared_ptr<const Node>> kept;
  if (prepared.plan.keepDeletedFiles) kept.push_back(node);
  auto& root = roots_[&folder];
  root = std::make_unique<TreeBackupItem>(folder, nullptr, 0, false, node, node, std::move(kept));
  stack.push(root.get());
  return true;
}

}  // namespace kiv
