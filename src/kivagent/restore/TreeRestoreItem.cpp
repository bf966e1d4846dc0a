#include "kivagent/restore/TreeRestoreItem.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <ranges>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "kivagent/restore/RestoreItemWorker.h"
#include "kivagent/restore/TemporaryName.h"
#include "platform/FileACL.h"

namespace kiv {

// A directory that a restore makes has this mode until its own metadata are set. So the next restore can tell what an
// interrupted one has left from what people have made: where only the owner may enter, the sticky bit has no effect.
constexpr mode_t kUnfinished = S_ISVTX | 0700;
// Names the tree that belongs into a selected directory, until all of it is there. Some file systems can't keep this:
// there, a restore that is repeated makes another directory in the unfinished one.
constexpr const char* kUnfinishedTree = "user.kiv.unfinishedTree";

bool TreeRestoreItem::isUnfinished(int directory, const Node& node) {
  std::array<char, 100> tree;
  const ssize_t length = ::fgetxattr(directory, kUnfinishedTree, tree.data(), tree.size());
  return length > 0 && std::string_view(tree.data(), static_cast<size_t>(length)) == node.treeBlobLoc->blobIdentifier;
}

static bool isFileName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

static std::string foldedCase(const std::string& name) {
  std::string folded;
  return icu::UnicodeString::fromUTF8(name).foldCase().toUTF8String(folded);
}

TreeRestoreItem::TreeRestoreItem(Descriptor descriptor, std::string path, Tree selected)
    : path_(std::move(path)),
      descriptor_(std::move(descriptor)),
      handsOnACL_(::fgetxattr(descriptor_.get(), FileACL::kInherited, nullptr, 0) > 0),
      tree_(std::move(selected)),
      remainingChildCount_(tree_->children().size()) {}

// Trees can be deeper than the stack. So when the last reference to a parent goes, the parent is not destroyed in here,
// but by the loop of the outermost destructor.
TreeRestoreItem::~TreeRestoreItem() {
  static thread_local std::vector<std::shared_ptr<TreeRestoreItem>> parents;
  static thread_local bool isEnding = false;
  if (parent_) parents.push_back(std::move(parent_));
  if (std::exchange(isEnding, true)) return;
  while (!parents.empty()) {
    const auto parent = std::move(parents.back());
    parents.pop_back();
  }
  isEnding = false;
}

std::string TreeRestoreItem::path() const {
  std::vector<const std::string*> names;
  const TreeRestoreItem* top = this;
  for (; top->parent_; top = top->parent_.get()) names.push_back(&top->parent_->nameOfChild(top->index_));
  std::string path = top->path_;
  for (const std::string* name : names | std::views::reverse) {
    if (*name == ".") continue;  // a selected directory
    if (!path.ends_with('/')) path += '/';
    path += *name;
  }
  return path;
}

bool TreeRestoreItem::containsItself() const {
  const BlobLoc& tree = *entry().node->treeBlobLoc;
  for (const TreeRestoreItem* above = parent_.get(); above->parent_; above = above->parent_.get())
    if (*above->entry().node->treeBlobLoc == tree) return true;
  return false;
}

void TreeRestoreItem::process(const NodeRestoreItem& item, RestoreItemWorker& worker) {
  RestorePass& pass = worker.pass;
  const auto directory = std::make_shared<TreeRestoreItem>(item);
  if (directory->containsItself()) {
    pass.restore.errorOccurred(Error(RestorePass::errorDomain, -1, "the directory contains itself"), directory->path());
    return item.directory->childDidFinish(worker);
  }
  if (!pass.requestsArchivedObjects) {
    if (const auto opened = directory->open(worker); !opened) {
      pass.restore.errorOccurred(opened.error(), directory->path());
      return item.directory->childDidFinish(worker);
    }
  }
  auto read = pass.restore.source->directory(*item.node().treeBlobLoc, worker.buffers, &pass);
  if (!read) {
    pass.restore.errorOccurred(read.error(), directory->path());
    return directory->finish(worker);
  }
  directory->tree_ = std::move(read->tree);
  directory->node_ = std::move(read->node);

  if (!pass.requestsArchivedObjects) directory->renameWhatDiffersByCase(pass.restore);
  std::vector<NodeRestoreItem> items;
  const auto& children = directory->tree_->children();
  items.reserve(children.size());
  for (size_t index = 0; index < children.size(); ++index) {
    const auto& [name, node] = children[index];
    if (!isFileName(name))
      pass.restore.errorOccurred(Error(RestorePass::errorDomain, -1, fmt::format("not a file name: {:?}", name)),
                                 directory->path());
    else if (node->deleted)
      pass.restore.log(fmt::format("Skipping deleted item {}{}", slashed(directory->path()), name));
    else
      items.push_back({directory, index});
  }
  if (items.empty()) return directory->finish(worker);
  directory->remainingChildCount_ = items.size();
  pass.stack.push(std::move(items), worker.id);
}

Result<> TreeRestoreItem::open(RestoreItemWorker& worker) {
  const char* const name = parent_->nameOfChild(index_).c_str();
  const int parent = parent_->descriptor();
  wasThere_ = ::mkdirat(parent, name, kUnfinished) != 0;
  if (wasThere_ && errno != EEXIST) return fail(posixError(errno, "failed to create directory"));
  descriptor_ = Descriptor(::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!descriptor_) return fail(posixError(errno, "failed to open directory"));

  if (wasThere_) {
    Restore& restore = worker.pass.restore;
    const bool isFinished = (TRY(FileStatus::ofDescriptor(descriptor())).mode & (S_ISVTX | 0777)) != kUnfinished;
    // A whole folder may be restored into any directory. /tmp, for example, must not get the folder's owner and mode.
    const bool isItsOwn = name != std::string_view(".") || restore.isToOldPath;
    keepsMetadata_ = isFinished && !(restore.overwriteExistingFiles && isItsOwn);
    restore.willWriteIn(descriptor());
    TemporaryName::removeOld(descriptor(), restore.agentStart);
    handsOnACL_ = ::fgetxattr(descriptor(), FileACL::kInherited, nullptr, 0) > 0;
  } else {
    const Owner& owner = worker.pass.restore.requestor;
    ::fchown(descriptor(), owner.uid, owner.gid);
    for (const char* acl : {FileACL::kOwn, FileACL::kInherited})
      ::fremovexattr(descriptor(), acl);  // those that its parent handed on
    if (parent_->holdsSelection()) {
      const std::string& tree = entry().node->treeBlobLoc->blobIdentifier;
      ::fsetxattr(descriptor(), kUnfinishedTree, tree.data(), tree.size(), 0);
    }
  }
  return {};
}

void TreeRestoreItem::renameWhatDiffersByCase(Restore& restore) {
  std::unordered_set<std::string> names;  // whatever their case
  for (size_t index = 0; index < tree_->children().size(); ++index) {
    const auto& [name, node] = tree_->children()[index];
    if (node->deleted || names.insert(foldedCase(name)).second) continue;
    if (names_.empty() && tellsCase()) return;
    const std::filesystem::path path(name);
    std::string other;
    for (int number = 2; other.empty() || !names.insert(foldedCase(other)).second; ++number)
      other = fmt::format("{} ({}){}", path.stem().string(), number, path.extension().string());
    restore.log(fmt::format("{} is restored as {}: this file system takes its name for that of another item",
                            slashed(this->path()) + name, other));
    names_.emplace(index, std::move(other));
  }
}

const std::string& TreeRestoreItem::nameOfChild(size_t index) const {
  const auto changed = names_.find(index);
  return changed == names_.end() ? child(index).name : changed->second;
}

bool TreeRestoreItem::tellsCase() const {
  const TemporaryName name(descriptor());
  const Descriptor file(::openat(descriptor(), name.text(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  std::string other = name.text();
  std::ranges::transform(other, other.begin(), ::toupper);
  return !FileStatus::ofItem(descriptor(), other);
}

void TreeRestoreItem::childDidFinish(RestoreItemWorker& worker) {
  if (--remainingChildCount_ == 0) finish(worker);
}

void TreeRestoreItem::finish(RestoreItemWorker& worker) {
  // A loop, since trees can be deeper than stacks.
  for (TreeRestoreItem* directory = this;;) {
    TreeRestoreItem* const parent = directory->parent_.get();
    if (!parent) return worker.pass.selectedDirectoryDidFinish();
    // A directory that a stop left incomplete must not look finished.
    if (worker.pass.stopRequested()) return;
    const Node& node = directory->node();
    // False if a version-5 directory's own tree, which describes it, can't be read.
    const bool isDescribed = node.computerOSType != Node::kMacOS || node.mac_st_mode != 0;
    if (worker.pass.requestsArchivedObjects) {
      worker.requestArchivedObjects(node);
    } else if (isDescribed && !directory->keepsMetadata_) {
      const std::string path = directory->path();
      const RestoredItem item{node, directory->descriptor(), path, directory->wasThere_};
      if (parent->holdsSelection()) ::fremovexattr(directory->descriptor(), kUnfinishedTree);
      worker.applyMetadata(item);
      worker.applyFlags(item);
    }
    directory->descriptor_.reset();
    directory = parent;
    if (--directory->remainingChildCount_ != 0) return;
  }
}

}  // namespace kiv
