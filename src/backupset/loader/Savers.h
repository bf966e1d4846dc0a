#pragma once

#include <memory>
#include <string>

#include "backupset/format/BackupRecord.h"
#include "backupset/index/TreeIndex.h"
#include "backupset/loader/DBLWorkItem.h"

// Trees are entered in the index from below to above, and the record last. Each has a saver, which gathers the
// references while the children are walked, and saves when the last child has finished. A child holds its parent's
// saver.
namespace kiv {

class ParentSaver {
 public:
  // The record must outlive the saver.
  explicit ParentSaver(const BackupRecord& backupRecord) : backupRecord_(backupRecord) {}
  virtual ~ParentSaver() = default;

  const BackupRecord& backupRecord() const { return backupRecord_; }
  // Within the record, for error texts: "/Users/x:/docs/a.txt".
  virtual std::string pathOfChild(const std::string& name) const = 0;

  void addPackedBlobDbId(int64_t dbId, int64_t nameDbId, uint64_t index) {
    references_.packedBlobs.push_back({nameDbId, index, dbId});
  }
  void addUnpackedBlobDbId(int64_t dbId, int64_t nameDbId, uint64_t index) {
    references_.unpackedBlobs.push_back({nameDbId, index, dbId});
  }
  // Once for each child, with its tree if it has one that is there.
  virtual Result<> didFinishChildNode(DBLWorkItem::Context& context) = 0;
  Result<> didFinishChildNode(const std::string& name, int64_t treeDbId, DBLWorkItem::Context& context);

 protected:
  References references_;

 private:
  const BackupRecord& backupRecord_;
};

class TreeDBLSaver final : public ParentSaver {
 public:
  // A tree without children must be saved by whoever makes this.
  TreeDBLSaver(std::string name, BlobLoc treeBlobLoc, size_t childCount, std::shared_ptr<ParentSaver> parent)
      : ParentSaver(parent->backupRecord()),
        name_(std::move(name)),
        treeBlobLoc_(std::move(treeBlobLoc)),
        remainingChildNodes_(childCount),
        parent_(std::move(parent)) {}

  std::string pathOfChild(const std::string& name) const override { return parent_->pathOfChild(name_) + "/" + name; }
  using ParentSaver::didFinishChildNode;
  Result<> didFinishChildNode(DBLWorkItem::Context& context) override;
  Result<> save(DBLWorkItem::Context& context);

 private:
  const std::string name_;
  const BlobLoc treeBlobLoc_;
  size_t remainingChildNodes_;
  const std::shared_ptr<ParentSaver> parent_;
};

// Its only child is the root node.
class BackupRecordSaver final : public ParentSaver {
 public:
  using ParentSaver::ParentSaver;

  std::string pathOfChild(const std::string&) const override { return backupRecord().localPath.value_or("") + ":"; }
  using ParentSaver::didFinishChildNode;
  Result<> didFinishChildNode(DBLWorkItem::Context& context) override;
};

}  // namespace kiv
