#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "backupset/format/BackupRecord.h"
#include "backupset/index/TreeIndex.h"
#include "backupset/loader/DBLWorkItem.h"

namespace kiv {

// Enters a backup record in the index, after all that it refers to. A tree is entered when its last node has finished,
// so children come before their parents; until then, this collects what its nodes refer to. Directories are walked one
// after the other, so each unfinished tree lies in the one before it, and new references belong to the last one.
class BackupRecordSaver final {
 public:
  // The record must outlive the saver. Its only child is the root node.
  explicit BackupRecordSaver(const BackupRecord& backupRecord) : backupRecord_(backupRecord) {}

  const BackupRecord& backupRecord() const { return backupRecord_; }
  // The path of a child within the record, for error texts: "/Users/x:/docs/a.txt".
  std::string pathOfChild(std::string_view name) const;

  void addPackedBlobDbId(int64_t dbId, int64_t nameDbId, uint64_t index) {
    references().packedBlobs.push_back({nameDbId, index, dbId});
  }
  void addUnpackedBlobDbId(int64_t dbId, int64_t nameDbId, uint64_t index) {
    references().unpackedBlobs.push_back({nameDbId, index, dbId});
  }
  // For a tree that is absent or damaged.
  void addAbsentTree(std::string pack) { references().packsOfAbsentTrees.insert(std::move(pack)); }

  // Begins a directory, whose nodes are its children and itself. Fails when the directory contains itself.
  Result<> beginTree(std::string name, BlobLoc treeBlobLoc, size_t childCount);
  // To be called once for each node. The second one is for a directory whose tree is in the index already.
  Result<> didFinishNode(DBLWorkItem::Context& context);
  Result<> didFinishNode(const std::string& name, int64_t treeDbId, DBLWorkItem::Context& context);

 private:
  struct Parent {
    std::string name;
    BlobLoc treeBlobLoc;
    size_t remainingNodes = 1;
    References references;
  };
  References& references() { return parents_.back().references; }
  Result<> saveRecord(const References& references, DBLWorkItem::Context& context);

  const BackupRecord& backupRecord_;
  std::vector<Parent> parents_{Parent()};                   // the record, and the trees that were begun
  std::set<std::pair<std::string_view, uint64_t>> places_;  // of the trees that were begun
};

}  // namespace kiv
