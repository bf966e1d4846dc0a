#include "kivagent/run/Calculation.h"

#include "core/base/ThreadIfAllowed.h"
#include "core/base/WithinMemory.h"
#include "core/base/ZoLog.h"

namespace kiv {
namespace {

struct Subdirectory {
  std::string name;
  std::shared_ptr<const Node> latestCompleteNode;
};
// A directory between the folder and the place that the calculation has reached.
struct Directory {
  std::unique_ptr<Source::Directory> opened;
  std::vector<Subdirectory> subdirectories;  // still to be gone through
};
struct Start {
  const BackupRunnerFolder* folder;
  std::shared_ptr<const Node> latestCompleteNode;  // the folder has another one as soon as it is done
};

class Calculation {
 public:
  Calculation(Run& run, const PreparedRun& prepared, const std::stop_token& stop)
      : run_(run), prepared_(prepared), stop_(stop) {}

  void count(const Start& start) {
    const BackupRunnerFolder& folder = *start.folder;
    const auto root = folder.source().statusOf("/");
    if (root && !root->isDirectory()) count(*root);
    if (!root || !root->isDirectory()) return;
    std::vector<Directory> way;
    enter(folder, folder.source(), {Source::kFolder, start.latestCompleteNode}, "/", way);
    while (!way.empty() && run_.control.waitWhilePaused(stop_)) {
      Directory& directory = way.back();
      if (directory.subdirectories.empty()) {
        way.pop_back();
        continue;
      }
      const Subdirectory next = std::move(directory.subdirectories.back());
      directory.subdirectories.pop_back();
      enter(folder, *directory.opened, next, directory.opened->pathOf(next.name), way);
    }
  }

 private:
  void count(const FileStatus& status) {
    run_.progress.totalBytes += status.size;
    ++run_.progress.totalFiles;
  }

  void enter(const BackupRunnerFolder& folder, Source& source, const Subdirectory& directory, const std::string& path,
             std::vector<Directory>& way) {
    const auto& [directoryName, latestCompleteNode] = directory;
    std::shared_ptr<const Tree> tree;
    if (latestCompleteNode && latestCompleteNode->isTree() && !run_.validates()) {
      if (!run_.changes.realPathIsChanged(folder.realLocalPath(path))) return;
      // The latest tree tells which directories are unchanged and need no look; when everything counts as changed, it
      // is of no use.
      if (!run_.changes.containsRootDirectory())
        if (auto read =
                prepared_.blobLocReader->treeWithBlobLoc(*latestCompleteNode->treeBlobLoc, buffers_, &run_.control))
          tree = std::make_shared<const Tree>(*std::move(read));
    }
    auto opened = source.openDirectory(directoryName);
    if (!opened) return;
    Source::Directory& entries = **opened;
    std::vector<Subdirectory> found;
    for (std::string& name : entries.names().value_or(std::vector<std::string>())) {
      if (entriesBetweenSleeps_ && ++entries_ % entriesBetweenSleeps_ == 0)
        run_.control.wait(std::chrono::milliseconds(20));
      if (folder.itemIsExcluded(path, name)) continue;
      const auto status = entries.statusOf(name);
      if (!status || (status->isDirectory() && folder.directoryIsExcluded(path, name))) continue;
      if (!status->isDirectory()) {
        count(*status);
      } else if (!folder.plan().useDiskIdentifier || status->isOnMountOf(entries.status())) {
        auto latest = tree ? tree->childNodeWithName(name) : nullptr;
        found.push_back({std::move(name), std::move(latest)});
      }
    }
    way.push_back({*std::move(opened), std::move(found)});
  }

  Run& run_;
  const PreparedRun& prepared_;
  const std::stop_token& stop_;
  BufferSet buffers_{"calculation"};
  const uint64_t entriesBetweenSleeps_ =
      static_cast<uint64_t>(prepared_.plan.iterationsBetweenSleeps(run_.request.cpuUsageFactor));  // 0: never
  uint64_t entries_ = 0;
};

}  // namespace

std::jthread startCalculation(Run& run, const PreparedRun& prepared) {
  run.progress.calculating = true;
  std::vector<Start> starts;
  for (const auto& folder : prepared.folders) {
    const auto& record = folder->latestCompleteBackupRecord;
    starts.push_back({folder.get(), record ? record->node : nullptr});
  }
  return threadIfAllowed([&run, &prepared, starts = std::move(starts)](const std::stop_token& stop) {
    const auto counted = withinMemory([&] {
      Calculation calculation(run, prepared, stop);
      for (const Start& start : starts) calculation.count(start);
    });
    if (!counted) LOG_WARN("the folders' size stays unknown: {}", counted.error());
    run.progress.calculating = false;
  });
}

}  // namespace kiv
