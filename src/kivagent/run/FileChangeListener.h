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

  // To be called at the start of a run. Returns what has changed since the start of the plan's last run. The run hands
  // this back when it ends.
  ChangedDirSet saveCheckpointForId(int64_t planDbId, const std::string& planUUID);

  // To be called for each folder before the run asks about directories in it. Marks the whole folder as changed if the
  // known changes are not enough: because it is reached through a symbolic link, while changes have real paths, or
  // because its newest complete record is not the one that the last run left.
  void checkFolder(ChangedDirSet& changes, int64_t planDbId, const std::string& backupFolderUUID,
                   const std::string& localPath, const std::optional<std::string>& latestCompleteRecord) const;

  // The directories that were moved or renamed since the start of the plan's run, or since the last call. Directories
  // younger than the run don't count: programs often make them under another name first.
  ChangedDirSet takeMovedDirs(int64_t planDbId);

  // At its end, a run hands its changes back with one of these. The first is only for a run that has backed up every
  // folder of its plan that is there, without an error. A run that backs up nothing calls the second.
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
    ChangedDirSet moved = {};  // since the checkpoint
  };

  void add(const FileSystemChanges& changes);

  const std::unique_ptr<FileSystemEvents> events_;
  const std::string ignoredPath_;
  const std::string lastsPath_;

  std::mutex readMutex_;      // held while events, or the dates of full scans, are read and written
  mutable std::mutex mutex_;  // guards plans_; locked after readMutex_
  std::map<int64_t, Plan> plans_;
  std::jthread reader_;  // last: it uses all the others
};

}  // namespace kiv
