#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "backupset/format/Tree.h"
#include "core/io/Descriptor.h"
#include "kivagent/restore/NodeRestoreItem.h"

namespace kiv {

struct Restore;

// A directory into which items are restored. It stays open until they are done, and they are reached through its
// descriptor, so that no link can lead elsewhere. Its own attributes are set last.
//
// One worker makes and processes the object; any worker may call childDidFinish().
class TreeRestoreItem final {
 public:
  // Whether the open directory is what an interrupted restore of this one, as it was in the same backup, has left.
  static bool isUnfinished(int directory, const Node& node);

  // Makes the directory into which selected items go, which are its children. The directory itself is left as it is.
  TreeRestoreItem(Descriptor descriptor, std::string path, Tree selected);
  // Makes a directory of the backup, which is itself an item to restore.
  explicit TreeRestoreItem(const NodeRestoreItem& item) : parent_(item.directory), index_(item.index) {}
  ~TreeRestoreItem();

  // Makes the directory, if there is none, and puts its children on the stack.
  static void process(const NodeRestoreItem& item, RestoreItemWorker& worker);
  void childDidFinish(RestoreItemWorker& worker);

  const Tree::Child& child(size_t index) const { return tree_->children()[index]; }
  // The name that the child gets, which may not be the one in the backup: see renameWhatDiffersByCase().
  const std::string& nameOfChild(size_t index) const;
  // On USB sticks and shares "a" and "A" mostly are one name, and one of two such items would take the other's place.
  void renameWhatDiffersByCase(Restore& restore);
  int descriptor() const { return descriptor_.get(); }
  std::string path() const;
  bool holdsSelection() const { return !parent_; }  // its children were selected by their names
  bool wasThere() const { return wasThere_; }       // before the restore; if not, all in it was restored
  // Whether new files in the directory inherit an ACL from it.
  bool handsOnACL() const { return handsOnACL_; }

 private:
  Result<> open(RestoreItemWorker& worker);
  void finish(RestoreItemWorker& worker);
  const Tree::Child& entry() const { return parent_->child(index_); }
  bool containsItself() const;
  bool tellsCase() const;  // whether "a" and "A" are two names in the directory
  const Node& node() const { return node_ ? *node_ : *entry().node; }

  std::shared_ptr<TreeRestoreItem> parent_;  // null for the directory into which selected items go
  const size_t index_ = 0;                   // in the parent
  const std::string path_;                   // empty if there is a parent: the paths of deep trees add up
  Descriptor descriptor_;
  bool wasThere_ = true;
  bool keepsMetadata_ = false;  // of a directory that was there and must not be changed
  bool handsOnACL_ = false;
  std::optional<Tree> tree_;
  std::map<size_t, std::string> names_;  // by index, of children that are not named as in the backup
  std::shared_ptr<const Node> node_;     // null if the parent's tree describes the directory
  std::atomic<size_t> remainingChildCount_ = 0;
};

}  // namespace kiv
