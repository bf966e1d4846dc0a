#include "kivagent/run/TreeBackupItem.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "core/base/Text.h"
#include "core/base/Utf8.h"
#include "kivagent/run/BackupItemWorker.h"
#include "kivagent/run/KeptFiles.h"
#include "platform/MountTable.h"

namespace kiv {
namespace {

constexpr std::string_view kTreeErrorDomain = "TreeBackupItemErrorDomain";

// Where desktops mount removable disks. A disk's directory goes together with the disk, and all of /run in a restart.
bool isForRemovableDisks(const std::string& directory) {
  return directory == "/run" || isAtOrBelow(directory, "/run/media") || isAtOrBelow(directory, "/media");
}
bool isOfRemovableDisk(const std::string& path, const Node& node) {
  const std::string directory = stringByDeletingLastPathComponent(path);
  return path == "/run/media" || directory == "/run/media" || (directory != "/run" && node.isMountPoint());
}

// On a share, mounts are not compared: it is mounted anew after each lost connection, and is one volume.
bool isMountPoint(const BackupRunnerFolder& folder, const FileStatus& item, const FileStatus& directory) {
  return !folder.realMountPoint().starts_with("//") && !item.isOnMountOf(directory);
}

// Whether files surely keep their inode numbers on a mounted file system. On FAT, FUSE and shares, these may be new
// after each mount.
bool mountKeepsInodeNumbers(uint64_t mountId) {
  constexpr std::string_view kTypes[] = {"ext2", "ext3", "ext4", "btrfs", "xfs", "f2fs", "tmpfs", "zfs", "overlay"};
  for (const MountedFileSystem& mounted : readMountTable().value_or(std::vector<MountedFileSystem>()))
    if (mounted.id == mountId) return std::ranges::count(kTypes, mounted.type) > 0;
  return false;
}

std::shared_ptr<const Node> notDeleted(std::shared_ptr<const Node> node) {
  if (!node || !node->deleted) return node;
  return std::make_shared<const Node>(node->copyWithDeleted(false));
}

}  // namespace

// Directories can be thousands deep: no recursion.
TreeBackupItem::~TreeBackupItem() {
  std::vector<std::unique_ptr<TreeBackupItem>> below;
  const auto take = [&below](TreeBackupItem& item) {
    for (Entry& entry : item.entries_)
      if (entry.directory) below.push_back(std::move(entry.directory));
  };
  for (take(*this); !below.empty();) {
    const auto item = std::move(below.back());
    below.pop_back();
    take(*item);
  }
}

// --- Downwards ---

void TreeBackupItem::process(BackupItemWorker& worker) {
  Run& run = worker.runState();
  const std::string path = relativePath();
  loadTrees(worker, path);
  const auto& again = folder_.placesToReadAgain;
  if (latestCompleteTree_ && (again || !run.validates()) &&
      !(again ? *again : run.changes).realPathIsChanged(folder_.realLocalPath(path))) {
    LOG_DEBUG("{} is not changed; reusing previous backup data", path);
    return finish(worker, folder_, parent_, index_, notDeleted(latestCompleteNode_));
  }

  loadKeptTrees(worker, path);
  auto work = list(worker, path);
  // A folder that can't be read is not an empty one: its last record stays the newest.
  if (!work && !parent_) return finish(worker, folder_, nullptr, 0, nullptr);
  keepAbsentEntries(worker, path);
  if (work && lacksAllThatIsWanted()) {
    const Error error(kTreeErrorDomain, -1, "All that is in it is excluded, so that it was not backed up");
    run.errors.errorOccurred(error, folder_, path, directory_->status(), ErrorSubject::plan);
    return finish(worker, folder_, nullptr, 0, nullptr);
  }
  isListed_ = true;
  if (!work || work->empty()) return finish(worker, folder_, parent_, index_, makeFinishedNode(worker));
  unfinished_ = work->size();
  // From here on, other workers may finish the entries at any moment, and destroy this object.
  worker.pass().stack.push(*std::move(work));
}

void TreeBackupItem::loadTrees(BackupItemWorker& worker, const std::string& path) {
  if (latestNode_ && !latestNode_->isTree()) latestNode_ = nullptr;  // a file was in its place
  if (latestNode_) {
    if (auto tree = worker.tree(*latestNode_)) {
      latestTree_ = *std::move(tree);
    } else {
      worker.runState().log.writeLine(
          fmt::format("Unable to read previous backup's directory data; backing up as new: {} ({})",
                      folder_.realLocalPath(path), tree.error().description()));
      // The older tree is only for volumes that are away: the files' data may be lost as well, and are stored again.
      isNew_ = true;
      auto older = folder_.olderBackups.directory(worker, folder_, path);
      latestNode_ = std::move(older.node);
      latestTree_ = std::move(older.tree);
    }
  }
  if (!latestCompleteNode_ || !latestCompleteNode_->isTree()) return;
  if (latestTree_ && latestNode_->treeBlobLoc == latestCompleteNode_->treeBlobLoc) {
    latestCompleteTree_ = latestTree_;
  } else if (auto tree = worker.tree(*latestCompleteNode_)) {
    latestCompleteTree_ = *std::move(tree);
  } else {
    LOG_ERROR("error loading latest complete tree: {}", tree.error());
    latestCompleteNode_ = nullptr;
  }
}

void TreeBackupItem::loadKeptTrees(BackupItemWorker& worker, const std::string& path) {
  if (latestTree_ && keptNodes_.size() == 1 && keptNodes_.front()->treeBlobLoc == latestNode_->treeBlobLoc)
    keptTrees_ = {latestTree_};
  else
    keptTrees_ = keptTrees(worker, folder_, path, keptNodes_);
}

std::optional<TreeBackupItem::Work> TreeBackupItem::list(BackupItemWorker& worker, const std::string& path) {
  Run& run = worker.runState();
  if (latestNode_) node_ = *latestNode_;
  node_.deleted = false;
  node_.dataBlobLocs.clear();  // which earlier versions left behind where a file had been

  std::vector<std::string> names;
  const auto listed = worker.retryingTimeouts(path, [&]() -> Result<> {
    directory_ = TRY(source().openDirectory(name()));
    if (!parent_) TRY(folder_.checkMounted(directory_->status()));
    names = TRY(directory_->names());
    return {};
  });
  if (!listed && isMountPoint_ && (listed.error().isNotFound() || listed.error().code() == posix::kENODEV)) {
    missVolume(worker, path);
    return std::nullopt;
  }
  if (!listed) {
    const auto status = source().statusOf(name());
    run.errors.errorOccurred(listed.error(), folder_, path, status);
    if (!status && status.error().isNotFound()) folder_.addVanishedDir(path);
    // A file may have taken its place.
    if (status && status->isDirectory()) worker.describe(node_, *status, latestNode_.get());
    // A disk in the folder that fails is as good as away.
    const bool isThere = status ? status->isDirectory() : !status.error().isNotFound();
    volumeIsAway_ = isThere && latestTree_ && isOnVolumeInFolder();
    return std::nullopt;
  }
  const FileStatus own = directory_->status();
  const bool isMounted = parent_ && isMountPoint(folder_, own, parent_->directory_->status());
  volumeIsAway_ = parent_ && !isMounted && parent_->volumeIsAway_;
  keepsInodeNumbers_ = parent_ && !isMounted ? parent_->keepsInodeNumbers_ : mountKeepsInodeNumbers(own.mountId);
  if (isMountPoint_ && !isMounted) missVolume(worker, path);
  if (!parent_ || isMounted) disk_ = diskAt(parent_ ? folder_.realLocalPath(path) : folder_.realMountPoint());
  // If the volume is away, its top directory stays as it was, too.
  if (!isMountPoint_ || !volumeIsAway_) {
    worker.describe(node_, own, latestNode_.get());
    node_.winAttrs = isMounted ? Node::kMountPoint : volumeIsAway_ ? Node::kBehindMountPoint : 0;
    if (const auto put = worker.putAttributes(node_, own, directory_->attributes(), folder_, path); !put)
      run.errors.errorOccurred(put.error(), folder_, path, own);
  }

  std::ranges::sort(names);
  Work work;
  entries_.reserve(names.size());
  std::vector<std::string> vanished;
  for (std::string& name : names) {
    if (folder_.itemIsExcluded(path, name)) continue;
    const auto status = directory_->statusOf(name);
    if ((!status || status->isDirectory()) && folder_.directoryIsExcluded(path, name)) continue;
    if (!status) {
      run.errors.errorOccurred(status.error(), folder_, directory_->pathOf(name), status);
      if (status.error().isNotFound())
        vanished.push_back(std::move(name));
      else if (auto last = lastNodeOnVolume(worker, name))
        entries_.push_back({.name = std::move(name), .node = std::move(last)});
    } else if (isWanted(worker, name, *status)) {
      addEntry(std::move(name), *status, work);
    }
  }
  if (!vanished.empty()) checkVanished(worker, vanished);
  distrustLookAlikes(work);
  return work;
}

// FAT and many shares keep neither inode numbers nor change times. Pictures of a burst, with one size and time, can't
// be told apart there when they have been numbered anew. So if one has gone from its name, all like it are read again.
// But a file that has a size and time which none had before was only written in place, as parts of disk images are.
void TreeBackupItem::distrustLookAlikes(const Work& work) {
  if (keepsInodeNumbers_ || !latestTree_) return;
  using Look = std::pair<uint64_t, Date>;                     // size and time
  std::map<Look, std::unordered_set<std::string_view>> gone;  // names
  const auto lookOf = [](const Node& node) { return Look(node.itemSize, dateFromTimespec(node.modificationTime)); };
  for (const auto& [name, node] : latestTree_->children())
    if (S_ISREG(node->mac_st_mode) && !node->deleted) gone[lookOf(*node)].insert(name);
  for (const BackupWork& item : work) {
    const auto* file = std::get_if<NodeBackupItem>(&item);
    const Node* last = file ? entries_[file->index].node.get() : nullptr;
    if (!last) continue;
    const Look look(file->size, dateFromTimespec(file->modificationTime));
    if (look == lookOf(*last) || !gone.contains(look)) gone[lookOf(*last)].erase(entries_[file->index].name);
  }
  for (Entry& entry : entries_) {
    const auto& last = entry.node;
    if (!last || last->changeTime != last->modificationTime || gone[lookOf(*last)].empty()) continue;
    // With another change time, the file is read by the next run if this one doesn't get to it or can't read it.
    Node distrusted = *last;
    ++distrusted.changeTime.seconds;
    entry.node = std::make_shared<const Node>(std::move(distrusted));
  }
}

void TreeBackupItem::entryHasVanished() const {
  const auto now = source().statusOf(name());
  if (!now || !now->isSameItemAs(directory_->status())) folder_.addVanishedDir(relativePath());
}

// Where names are translated, as on FAT and on shares, an item may be listed under a name by which it can't be found.
void TreeBackupItem::checkVanished(BackupItemWorker& worker, const std::vector<std::string>& sortedNames) const {
  entryHasVanished();
  const Error error(kTreeErrorDomain, -1, "It is listed in its directory, but can't be found by that name");
  for (const std::string& name : directory_->names().value_or(std::vector<std::string>()))
    if (std::ranges::binary_search(sortedNames, name) && !directory_->statusOf(name))
      worker.runState().errors.errorOccurred(error, folder_, directory_->pathOf(name), fail(error));
}

bool TreeBackupItem::isWanted(BackupItemWorker& worker, const std::string& name, const FileStatus& status) const {
  Run& run = worker.runState();
  // A tree can't hold such a name, which must not cost the directory its other entries.
  if (!isUTF8(name)) {
    run.errors.errorOccurred(Error(kTreeErrorDomain, -1, "The file name is not UTF-8"), folder_,
                             directory_->pathOf(name), status);
    return false;
  }
  if (status.isDataless() && !status.isDirectory() &&
      run.request.plan.datalessFilesOption != BackupPlan::kReadDatalessFiles) {
    run.errors.errorOccurred(Error(kPosixErrorDomain, posix::kEDEADLK,
                                   "Unable to materialize dataless file: Cloud file contents not present on disk"),
                             folder_, directory_->pathOf(name), status);
    return false;
  }
  if (folder_.plan().useDiskIdentifier && !status.isOnMountOf(directory_->status())) {
    run.log.writeLine(
        fmt::format("Skipping item that is on a different device because 'track by disk identifier' is enabled: {}",
                    folder_.realLocalPath(directory_->pathOf(name))));
    return false;
  }
  return true;
}

void TreeBackupItem::addEntry(std::string name, const FileStatus& status, Work& work) {
  const size_t index = entries_.size();
  const bool mayStay = latestTree_ && (status.isDirectory() || !isNew_);
  auto latest = mayStay ? notDeleted(latestTree_->childNodeWithName(name)) : nullptr;
  entries_.push_back({.name = std::move(name), .node = latest});
  const bool wasDataless = status.isDataless() && !isInDatalessSubtree();
  if (!status.isDirectory()) {
    work.push_back(NodeBackupItem(folder_, this, index, status, wasDataless));
    return;
  }
  auto latestComplete = latestCompleteTree_ ? latestCompleteTree_->childNodeWithName(entries_[index].name) : nullptr;
  // Another directory has taken the place of the last one, and what changed in it before that is not known.
  if (latestComplete && latestComplete->mac_st_ino && latestComplete->mac_st_ino != status.ino)
    latestComplete = nullptr;
  NodeVersions kept;
  for (const auto& tree : keptTrees_)
    if (auto node = tree->childNodeWithName(entries_[index].name)) addOlderVersion(kept, std::move(node));
  const bool hasVolume = isMountPoint(folder_, status, directory_->status()) || (latest && latest->isMountPoint());
  entries_[index].directory = std::make_unique<TreeBackupItem>(folder_, this, index, wasDataless, std::move(latest),
                                                               std::move(latestComplete), std::move(kept));
  entries_[index].directory->isMountPoint_ = hasVolume && !folder_.plan().useDiskIdentifier;
  work.push_back(entries_[index].directory.get());
}

bool TreeBackupItem::lacksAllThatIsWanted() const {
  const auto isDeleted = [](const Entry& entry) { return entry.node && entry.node->deleted; };
  return !parent_ && folder_.excludesTheRest() && std::ranges::all_of(entries_, isDeleted) &&
         !directory_->names().value_or(std::vector<std::string>()).empty();
}

bool TreeBackupItem::isInDatalessSubtree() const {
  const TreeBackupItem* item = this;
  while (item && !item->wasDataless_) item = item->parent_;
  return item;
}

bool TreeBackupItem::isOnVolumeInFolder() const {
  const TreeBackupItem* item = this;
  while (item && !item->isMountPoint_) item = item->parent_;
  return item;
}

std::shared_ptr<const Node> TreeBackupItem::lastNodeOnVolume(BackupItemWorker& worker, const std::string& name) const {
  auto last = latestTree_ ? latestTree_->childNodeWithName(name) : nullptr;
  const bool isOnOne = last && (last->isMountPoint() || isOnVolumeInFolder());
  return isOnOne && worker.checkIndexed(name, last, folder_) ? last : nullptr;
}

// A volume that was mounted here isn't any more. Its files stay as they were in the last backup, if that has them.
void TreeBackupItem::missVolume(BackupItemWorker& worker, const std::string& path) {
  volumeIsAway_ = latestTree_ && latestNode_->isMountPoint();
  if (volumeIsAway_) return;
  const Error error(kTreeErrorDomain, -1, "The volume that was mounted here is gone, and no backup has its files");
  worker.runState().errors.errorOccurred(error, folder_, path, fail(error));
}

// Returns the directory as it was in the last backup, if its volume went away before the run could look again for moved
// directories, and else null. The run may have missed some of these, so the old entries stay beside those it has read.
std::shared_ptr<const Tree> TreeBackupItem::treeBeforeMoves(BackupItemWorker& worker, const std::string& path) const {
  const auto& again = folder_.placesToReadAgain;
  if (!again || !again->realPathIsChanged(folder_.realLocalPath(path))) return nullptr;
  auto before = folder_.olderBackups.directory(worker, folder_, path);
  if (before.node && before.node->treeBlobLoc == latestNode_->treeBlobLoc) return nullptr;  // it was away all the time
  const Error error(kTreeErrorDomain, -1,
                    "A volume went after directories on it had been moved, so that some files may be missing");
  worker.runState().errors.errorOccurred(error, folder_, path, fail(error));
  return before.tree;
}

void TreeBackupItem::keepAbsentEntries(BackupItemWorker& worker, const std::string& path) {
  const size_t count = entries_.size();
  const auto isPresent = [&](const std::string& name) {
    return std::ranges::binary_search(entries_.begin(), entries_.begin() + static_cast<ptrdiff_t>(count), name, {},
                                      &Entry::name);
  };
  Run& run = worker.runState();
  std::map<std::string, NodeVersions> absent;
  const auto addFromAbsentVolumes = [&](const Tree& tree) {
    for (const auto& [name, node] : tree.children()) {
      const bool isOnOne = volumeIsAway_ ? !node->isBehindMountPoint()
                                         : isOfRemovableDisk(folder_.realLocalPath(slashed(path) + name), *node);
      const bool isExcluded =
          folder_.itemIsExcluded(path, name) || (node->isTree() && folder_.directoryIsExcluded(path, name));
      if (isOnOne && !isPresent(name) && !isExcluded) addOlderVersion(absent[name], node);
    }
  };
  if (latestTree_ && (volumeIsAway_ || isForRemovableDisks(folder_.realLocalPath(path)))) {
    addFromAbsentVolumes(*latestTree_);
    const auto before = volumeIsAway_ || !absent.empty() ? treeBeforeMoves(worker, path) : nullptr;
    if (before) addFromAbsentVolumes(*before);
  }
  std::unordered_set<std::string_view> onAbsentVolumes;
  for (const auto& [name, versions] : absent) {
    const std::string place = slashed(path) + name;
    const auto node = versions.size() > 1 ? keptNode(worker, folder_, path, name, versions) : versions.front();
    if (!node) continue;
    if (const auto known = node->isTree() ? worker.checkIndexed(name, node, folder_) : Result<>(); !known) {
      run.errors.errorOccurred(known.error(), folder_, place, fail(known.error()));
      continue;
    }
    if (!volumeIsAway_ || onAbsentVolumes.empty())
      run.log.writeLine(fmt::format(
          "{}: The volume is not mounted, or fails; its files stay as they were in the last backup. When you no "
          "longer need them, please exclude it from one backup.",
          folder_.realLocalPath(volumeIsAway_ ? path : place)));
    onAbsentVolumes.insert(name);
    entries_.push_back({.name = name, .node = node});
  }

  std::map<std::string, NodeVersions> deleted;
  for (const auto& tree : keptTrees_)
    for (const auto& [name, node] : tree->children())
      if (!isPresent(name) && !onAbsentVolumes.contains(name)) addOlderVersion(deleted[name], node);
  for (auto& [name, versions] : deleted) {
    auto node = versions.front();
    // The index has all files of the latest record.
    if (node->isTree() || !latestTree_ || latestTree_->childNodeWithName(name) != node ||
        worker.prepared().writer->hasLostData(*node))
      node = keptNode(worker, folder_, path, name, std::move(versions));
    if (node && !node->deleted) node = std::make_shared<const Node>(node->copyWithDeleted(true));
    if (node) entries_.push_back({.name = name, .node = std::move(node)});
  }
}

// --- Upwards ---

void TreeBackupItem::finish(BackupItemWorker& worker, BackupRunnerFolder& folder, TreeBackupItem* directory,
                            size_t index, std::shared_ptr<const Node> node) {
  while (directory) {
    Entry& entry = directory->entries_[index];
    entry.node = std::move(node);
    entry.directory.reset();
    if (directory->unfinished_.fetch_sub(1) != 1) return;
    node = directory->makeFinishedNode(worker);
    index = directory->index_;
    directory = directory->parent_;
  }
  worker.pass().folderDidFinish(folder, std::move(node));
}

std::shared_ptr<const Node> TreeBackupItem::makeFinishedNode(BackupItemWorker& worker) const {
  auto node = makeNode(worker, {});
  if (node) {
    if (wasDataless_) worker.runState().evictor.enqueueLocalPath(folder_.realLocalPath(relativePath()));
    return *std::move(node);
  }
  worker.runState().errors.errorOccurred(
      node.error().errorWithModifiedDescription("Error saving directory metadata: " + node.error().description()),
      folder_, relativePath(), source().statusOf(name()));
  return nullptr;
}

Result<std::shared_ptr<const Node>> TreeBackupItem::makeNode(BackupItemWorker& worker,
                                                             const InProgressNodes& inProgress) const {
  std::vector<Tree::Child> children;
  children.reserve(entries_.size());
  for (const Entry& entry : entries_) {
    const auto found = inProgress.find(entry.directory.get());
    const auto& node = found == inProgress.end() ? entry.node : found->second;
    // A directory that is still to be read has its last node, whose tree may be lost.
    const bool isUnread = entry.directory && found == inProgress.end();
    if (node && (!isUnread || worker.checkIndexed(entry.name, node, folder_))) children.push_back({entry.name, node});
  }
  const Tree tree(std::move(children));

  Node node = node_;
  const auto isSame = [](const Tree::Child& a, const Tree::Child& b) { return a.node == b.node && a.name == b.name; };
  // Entries that did not change have the very same nodes.
  if (!latestTree_ || latestTree_->version() != Tree::kCurrentVersion || worker.runState().validates() ||
      !std::ranges::equal(tree.children(), latestTree_->children(), isSame))
    node.treeBlobLoc = TRY(worker.putTree(tree, folder_));
  else
    node.treeBlobLoc = latestNode_->treeBlobLoc;
  node.itemSize = tree.itemSize();
  node.containedFilesCount = tree.containedFilesCount();
  if (latestNode_ && node.describesSameItemAs(*latestNode_)) return latestNode_;
  // A disk that was pulled out may seem to have lost its files. It is only asked after changes, since that may wake it.
  // Of disks that are mounted in the folder, only FAT needs this: on others, each item fails, and stays as it was.
  if (disk_ && (!parent_ || disk_->type == "vfat") && wasPulledOut(disk_.get())) {
    const Error error(kTreeErrorDomain, -1, "The disk was pulled out or has failed");
    worker.runState().errors.errorOccurred(error, folder_, relativePath(), fail(error));
    if (!parent_) return nullptr;
    if (auto last = parent_->lastNodeOnVolume(worker, name())) return last;
  }
  return std::make_shared<const Node>(std::move(node));
}

Result<std::shared_ptr<const Node>> TreeBackupItem::makeInProgressNode(BackupItemWorker& worker) const {
  if (!isListed_) return nullptr;
  // Directories can be thousands deep: no recursion. The inner ones stand behind the outer ones.
  std::vector<const TreeBackupItem*> items{this};
  for (size_t i = 0; i < items.size(); ++i)
    for (const Entry& entry : items[i]->entries_)
      if (entry.directory && entry.directory->isListed_) items.push_back(entry.directory.get());

  InProgressNodes nodes;
  for (auto item = items.rbegin(); item != items.rend(); ++item) nodes[*item] = TRY((*item)->makeNode(worker, nodes));
  return nodes[this];
}

}  // namespace kiv
