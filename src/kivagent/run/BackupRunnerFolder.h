#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "kivagent/run/ChangedDirSet.h"
#include "kivagent/run/ExcludeExpressions.h"
#include "kivagent/run/OlderBackups.h"
#include "kivagent/source/Source.h"
#include "model/BackupFolderPlan.h"

namespace kiv {

// One source folder for the length of a run: where it is, what is left out, how it was backed up last. Shared by all
// workers. The latest records change only while no worker is in the folder.
class BackupRunnerFolder final {
 public:
  struct Location {
    std::string mountPoint;
    std::string relativePath;  // below the mount point
    std::string volumeName;
    bool isOfOneUser = false;  // a user has mounted the volume
  };

  // The mount points on this computer. In pseudo file systems, nothing is backed up but the directories that lead to
  // volumes mounted in them. The backup sets at the plan's own storage location count as pseudo file systems, too.
  struct MountPoints {
    std::vector<std::string> pseudo, volumes;
  };

  // Fails when an exclusion is no valid expression.
  static Result<std::unique_ptr<BackupRunnerFolder>> create(BackupFolderPlan plan, Location location,
                                                            std::unique_ptr<Source> source,
                                                            const MountPoints& mountPoints);

  const BackupFolderPlan& plan() const { return plan_; }
  const std::string& uuid() const { return plan_.backupFolderUUID; }
  std::string storageClass() const { return plan_.blobStorageClass.value_or("STANDARD"); }
  const std::string& realMountPoint() const { return location_.mountPoint; }
  const std::string& volumeName() const { return location_.volumeName; }
  const std::string& realLocalPath() const { return realLocalPath_; }
  std::string realLocalPath(const std::string& relativePath) const;
  Source& source() const { return *source_; }
  // Fails unless the same volume is mounted as when this object was made: one that goes leaves an empty directory
  // behind, whose files must not count as deleted. `root` is the status of "/", read just before. The error is
  // code::kNotMounted, which ends the run, or -1 if the volume is one user's: that must not end everybody's backup.
  Result<> checkMounted(const Result<FileStatus>& root) const;
  // Fails if the folder's path leads elsewhere after the folder was read: then nobody knows what is missing.
  Result<> checkSame() const;

  // Paths in the folder begin with "/", the folder itself. An item is given by its directory and its name.
  bool itemIsExcluded(const std::string& directory, const std::string& name) const;
  // Some exclusions are for directories only: those that end with a slash, such as "build/".
  bool directoryIsExcluded(const std::string& directory, const std::string& name) const {
    return directoryExpressions_.matches(realLocalPath(directory), name);
  }
  bool volumeIsExcluded() const;  // of a folder that is a whole volume
  // Whether the exclusions leave out all names but those that they spare. They may also leave out a whole volume.
  bool excludesTheRest() const {
    return (sparesNames_ || location_.mountPoint != realLocalPath_) && itemIsExcluded("/", std::string(kUnheardOfName));
  }
  uint64_t exclusionCount() const;
  // Why some of the plan's exclusions don't count.
  const std::vector<std::string>& unusableExclusions() const { return unusableExclusions_; }

  // Called by any worker for a directory that was listed, and has been deleted or renamed since.
  void addVanishedDir(const std::string& relativePath);
  ChangedDirSet takeVanishedDirs();
  void addBackupRecordError(BackupRecordError error);
  std::vector<BackupRecordError> backupRecordErrors() const;

  std::shared_ptr<const BackupRecord> latestBackupRecord;          // complete or not
  std::shared_ptr<const BackupRecord> latestCompleteBackupRecord;  // null when there is none
  OlderBackups olderBackups;
  bool noChangesSinceLastCompleteBackupRecord = false;
  // The roots of the records from which deleted files are kept, newest first: mostly that of the latest record alone.
  std::vector<std::shared_ptr<const Node>> keptRoots;
  std::map<std::string, Date> notKeptSince;           // since when deleted files could not be kept, by local path
  std::unordered_set<std::string> treesThatLackData;  // identifiers of the trees
  // Where directories were moved or renamed since the folder was read.
  ChangedDirSet movedDirs;
  // The only places that are read when the folder is read once more; absent the first time.
  std::optional<ChangedDirSet> placesToReadAgain;
  int timesReadAgain = 0;
  // Null as soon as all is read: then the volume may be unmounted.
  std::shared_ptr<const std::string> mountPointInUse;
  size_t countOfLostPacks = 0;  // that were known when the folder began to be read

 private:
  static constexpr std::string_view kUnheardOfName = "\1";

  BackupRunnerFolder(BackupFolderPlan plan, Location location, std::unique_ptr<Source> source);
  Result<> addExclusions();
  bool matchesAnyName(const ExcludeExpressions& exclusion) const;
  void setMountPoints(const MountPoints& mountPoints);

  const BackupFolderPlan plan_;
  const Location location_;
  const std::string realLocalPath_;
  const std::unique_ptr<Source> source_;
  const Result<FileStatus> firstStatus_;  // of "/"
  std::vector<std::string> slashedIgnoredRelativePaths_;
  MountPoints slashedMountPoints_;  // those in the folder, as relative paths
  ExcludeExpressions excludeExpressions_, directoryExpressions_;
  bool sparesNames_ = false;  // an exclusion names what is wanted
  std::vector<std::string> unusableExclusions_;

  mutable std::mutex mutex_;  // guards vanishedDirs_ and backupRecordErrors_
  ChangedDirSet vanishedDirs_;
  std::vector<BackupRecordError> backupRecordErrors_;
};

}  // namespace kiv
