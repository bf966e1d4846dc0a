#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "core/base/Date.h"
#include "kivagent/run/ChangedDirSet.h"
#include "platform/FileSystemEvents.h"

namespace kiv {

// Gathers for each plan the directories that changed since its last run began, so that a run reads only those. The
// first run after the agent's start reads everything, and so does one each week, for changes that have no event.
//
// The agent has one, from its start to its end. Any thread may use it; only addChangedDirWithRealPath never waits for
// the disk.
class FileChangeListener final {
 public:
  // By folder UUID: the newest complete record that a run wrote, or found to be still true.
  using Records = std::map<std::string, std::string>;

  // Without events, every run reads everything.
  FileChangeListener(std::unique_ptr<FileSystemEvents> events, const std::string& applicationSupportDir);

  // At the start of a run: what changed since the start of the plan's last one. The run hands it back when it ends.
  ChangedDirSet saveCheckpointForId(int64_t planDbId, const std::string& planUUID);

  // Before the run asks about directories of a folder. Changes are known by real paths, and since a record of this
  // agent: if the folder is reached through a symbolic link, or its newest complete record is not the one that the last
  // run left, all of it counts as changed.
  void checkFolder(ChangedDirSet& changes, int64_t planDbId, const std::string& backupFolderUUID,
                   const std::string& localPath, const std::optional<std::string>& latestCompleteRecord) const;

  // The directories that were moved or renamed since the start of the plan's run, or since the last call. What is
  // younger than the run doesn't count: programs make new directories under other names first.
  ChangedDirSet takeMovedDirs(int64_t planDbId);

  // Only for a run that backed up every folder of its plan that is there, without an error. A run that backs up nothing
  // hands its changes back as not backed up.
  void changedDirSetDidBackUpCompletely(const ChangedDirSet& changes, int64_t planDbId, const std::string& planUUID,
                                        Records records);
  void changedDirSetDidNotBackUpCompletely(const ChangedDirSet& changes, int64_t planDbId, const std::string& planUUID,
                                           Records records);

  // The directory and all below it count as changed for every plan.
  void addChangedDirWithRealPath(const std::string& path);

 private:
  struct Plan {
    ChangedDirSet changes;
    Records records;
    Date checkpoint = {};
    ChangedDirSet moved = {};  // since then
  };

  void add(const FileSystemChanges& changes);

  const std::unique_ptr<FileSystemEvents> events_;
  const std::string slashedIgnoredPath_;
  const std::string lastsPath_;

  std::mutex readMutex_;      // held while events, or the dates of full scans, are read and written
  mutable std::mutex mutex_;  // guards plans_; taken after the other one
  std::map<int64_t, Plan> plans_;
  std::jthread reader_;  // last: it uses all the others
};

}  // namespace kiv
