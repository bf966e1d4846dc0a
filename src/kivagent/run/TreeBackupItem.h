#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "backupset/format/Tree.h"
#include "kivagent/run/BackupRunnerFolder.h"
#include "kivagent/run/NodeBackupItem.h"
#include "platform/MountTable.h"

namespace kiv {

class BackupItemWorker;
class FileContent;
class TreeBackupItem;

// What a worker takes from the stack: a directory, a file or link, or a part of a large file.
using BackupWork = std::variant<TreeBackupItem*, NodeBackupItem, std::shared_ptr<FileContent>>;

// One directory on its way through a backup: first unread, then waiting for its entries, then a node. It owns the
// directories in it that are not done. One worker lists it; any worker may bring an entry's node, each to its own
// place, and whoever brings the last one makes the directory's node. So there is no lock.
class TreeBackupItem final {
 public:
  // `wasDataless` is true for the topmost cloud-only item of a branch. `latestNode` and `latestCompleteNode` are the
  // directory's nodes in the latest record and in the latest complete one, or null. `keptNodes` are those in the
  // folder's keptRoots.
  TreeBackupItem(BackupRunnerFolder& folder, TreeBackupItem* parent, size_t index, bool wasDataless,
                 std::shared_ptr<const Node> latestNode, std::shared_ptr<const Node> latestCompleteNode,
                 std::vector<std::shared_ptr<const Node>> keptNodes)
      : folder_(folder),
        parent_(parent),
        index_(index),
        wasDataless_(wasDataless),
        latestNode_(std::move(latestNode)),
        latestCompleteNode_(std::move(latestCompleteNode)),
        keptNodes_(std::move(keptNodes)) {}

  ~TreeBackupItem();

  // Takes the whole directory over if nothing in it changed, else lists it and pushes its entries as new work.
  void process(BackupItemWorker& worker);

  // Called when an entry is done; without a node, it is left out. The last entry finishes its directory, and so on.
  static void finish(BackupItemWorker& worker, BackupRunnerFolder& folder, TreeBackupItem* directory, size_t index,
                     std::shared_ptr<const Node> node);

  std::string relativePath() const { return parent_ ? parent_->relativePathOfEntry(index_) : "/"; }
  std::string relativePathOfEntry(size_t index) const { return directory_->pathOf(nameOfEntry(index)); }
  const std::string& nameOfEntry(size_t index) const { return entries_[index].name; }
  Source::Directory& directory() const { return *directory_; }  // from which to open the entries
  bool keepsInodeNumbers() const { return keepsInodeNumbers_; }
  void entryHasVanished() const;  // the directory may have gone, too
  // The entry's new node once it is done, and until then its node in the latest record.
  const std::shared_ptr<const Node>& nodeOfEntry(size_t index) const { return entries_[index].node; }
  // Whether the directory lies where a volume was mounted in the last backup, or earlier in this one, and isn't now.
  // The volume's files then stay as they were, beside what is found in their place.
  bool volumeIsAway() const { return volumeIsAway_; }
  // The entry's node in the latest record if it is on a volume that is mounted in the folder, and else null. It stays
  // when the entry can't be read: disks that fail are mostly unmounted next, and then only this backup tells what was
  // on them.
  std::shared_ptr<const Node> lastNodeOnVolume(BackupItemWorker& worker, const std::string& name) const;

  // Makes a node of what has been read by now of the directory and all below it; null before the directory was listed.
  // To be called only while no worker runs.
  Result<std::shared_ptr<const Node>> makeInProgressNode(BackupItemWorker& worker) const;

 private:
  Source& source() const { return parent_ ? parent_->directory() : folder_.source(); }
  const std::string& name() const { return parent_ ? parent_->nameOfEntry(index_) : Source::kFolder; }

  struct Entry {
    std::string name;
    std::shared_ptr<const Node> node;
    std::unique_ptr<TreeBackupItem> directory;  // null when it is done, and for files
  };
  using Work = std::vector<BackupWork>;
  using InProgressNodes = std::unordered_map<const TreeBackupItem*, std::shared_ptr<const Node>>;

  void loadTrees(BackupItemWorker& worker, const std::string& path);
  void loadKeptTrees(BackupItemWorker& worker, const std::string& path);
  std::optional<Work> list(BackupItemWorker& worker, const std::string& path);  // nothing when it can't be read
  void checkVanished(BackupItemWorker& worker, const std::vector<std::string>& sortedNames) const;
  bool isWanted(BackupItemWorker& worker, const std::string& name, const FileStatus& status) const;
  void addEntry(std::string name, const FileStatus& status, Work& work);
  void distrustLookAlikes(const Work& work);
  // Whether everything but certain names is excluded from the folder, and these are missing: their disk may be away, or
  // the expression wrong. A backup without any files would then be the newest.
  bool lacksAllThatIsWanted() const;
  bool isInDatalessSubtree() const;
  bool isOnVolumeInFolder() const;
  void missVolume(BackupItemWorker& worker, const std::string& path);
  std::shared_ptr<const Tree> treeBeforeMoves(BackupItemWorker& worker, const std::string& path) const;
  void keepAbsentEntries(BackupItemWorker& worker, const std::string& path);

  std::shared_ptr<const Node> makeFinishedNode(BackupItemWorker& worker) const;
  Result<std::shared_ptr<const Node>> makeNode(BackupItemWorker& worker, const InProgressNodes& inProgress) const;

  BackupRunnerFolder& folder_;
  TreeBackupItem* const parent_;
  const size_t index_;  // in the parent
  const bool wasDataless_;
  bool isNew_ = parent_ && parent_->isNew_;  // all files are stored again
  bool isMountPoint_ = false;                // or was one in the last backup
  bool volumeIsAway_ = false;
  bool keepsInodeNumbers_ = false;  // known once it is listed
  // The disk that is mounted here. The topmost directory has that on which it lies.
  std::unique_ptr<const MountedFileSystem> disk_;
  std::shared_ptr<const Node> latestNode_, latestCompleteNode_;
  std::shared_ptr<const Tree> latestTree_, latestCompleteTree_;
  const std::vector<std::shared_ptr<const Node>> keptNodes_;
  std::vector<std::shared_ptr<const Tree>> keptTrees_;

  std::unique_ptr<Source::Directory> directory_;  // null before it was listed
  Node node_;                                     // all but the tree
  std::vector<Entry> entries_;
  std::atomic<size_t> unfinished_ = 0;
  bool isListed_ = false;
};

}  // namespace kiv
