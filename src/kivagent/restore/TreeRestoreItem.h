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

// A directory in which things are restored. It stays open meanwhile: the names in it are used with its descriptor, so
// that no link can lead elsewhere. Its own attributes come last, when all below it is done.
//
// Made and processed by one worker; the children count down from any.
class TreeRestoreItem final {
 public:
  // The place of things selected, its children. This directory itself is left as it is.
  TreeRestoreItem(Descriptor descriptor, std::string path, Tree selected);
  // A directory of the backup: the item's.
  explicit TreeRestoreItem(const NodeRestoreItem& item) : parent_(item.directory), index_(item.index) {}
  ~TreeRestoreItem();

  // Makes the directory, if there is none, and puts its children on the stack.
  static void process(const NodeRestoreItem& item, RestoreItemWorker& worker);
  void childDidFinish(RestoreItemWorker& worker);

  const Tree::Child& child(size_t index) const { return tree_->children()[index]; }
  // Here; see renameWhatDiffersByCase().
  const std::string& nameOfChild(size_t index) const;
  // On USB sticks and shares "a" and "A" mostly are one name, and one of two such items would take the other's place.
  void renameWhatDiffersByCase(Restore& restore);
  int descriptor() const { return descriptor_.get(); }
  std::string path() const;
  bool holdsSelection() const { return !parent_; }  // its children were selected by their names
  bool wasThere() const { return wasThere_; }       // before the restore; else there is only what it has made
  // Whether files made here get an ACL that is not theirs.
  bool handsOnACL() const { return handsOnACL_; }

 private:
  Result<> open(RestoreItemWorker& worker);
  void finish(RestoreItemWorker& worker);
  const Tree::Child& entry() const { return parent_->child(index_); }
  bool containsItself() const;
  bool tellsCase() const;  // whether names that differ by case alone are two here
  const Node& node() const { return node_ ? *node_ : *entry().node; }

  std::shared_ptr<TreeRestoreItem> parent_;  // null above what was selected
  const size_t index_ = 0;                   // there
  const std::string path_;                   // only above what was selected: those of deep trees add up
  Descriptor descriptor_;
  bool wasThere_ = true;
  bool handsOnACL_ = false;
  std::optional<Tree> tree_;
  std::map<size_t, std::string> names_;  // of the children that have others here than in the backup
  std::shared_ptr<const Node> node_;     // null while it is the one in the parent
  std::atomic<size_t> remainingChildCount_ = 0;
};

}  // namespace kiv
