#pragma once

#include <array>
#include <string>
#include <unordered_set>
#include <vector>

#include "backupset/index/BackupSetDB.h"
#include "core/base/OpDelegate.h"

namespace kiv {

// Tells how much space the deletion of records would free, before any is deleted. Ask about the records that stay
// first, and then about one after the other of those that may go. For each, the answer is the files that no record
// before it needs: they become free when this record and all that follow are deleted. Walks each part of the index
// once, however many records need it. For one thread.
class NeededFiles final {
 public:
  explicit NeededFiles(BackupSetDB& index) : index_(index) {}

  struct File {
    std::string storageClass;
    uint64_t length = 0;
  };
  // Leaves out locked files.
  Result<std::vector<File>> firstNeededBy(const std::string& recordRelativePath, OpDelegate* opDelegate);

 private:
  enum Kind { kPackFile, kUnpackedBlob, kTree };
  Result<> see(Connection& db, Result<Statement> references, std::vector<File>& files);

  BackupSetDB& index_;
  std::array<std::unordered_set<int64_t>, 3> seen_;  // row ids, by kind
  std::vector<int64_t> treesToWalk_;
};

}  // namespace kiv
