#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "backupset/format/Tree.h"

namespace kiv {

class BackupItemWorker;
class BackupRunnerFolder;

// A folder's complete records from before this run. They tell what is on volumes that are away, when the latest record
// has lost its trees or this run has not read a volume to its end. Any worker may ask.
class OlderBackups final {
 public:
  struct Directory {
    std::shared_ptr<const Node> node;
    std::shared_ptr<const Tree> tree;
  };

  // The directory as it is in the newest record from which it can be read; null pointers when there is none.
  Directory directory(BackupItemWorker& worker, const BackupRunnerFolder& folder, const std::string& relativePath);

 private:
  std::shared_ptr<const Tree> tree(BackupItemWorker& worker, const std::shared_ptr<const Node>& node);

  std::mutex mutex_;  // held while records and trees are read, each of them once
  std::optional<std::vector<std::shared_ptr<const Node>>> roots_;
  std::map<std::string, std::shared_ptr<const Tree>> trees_;  // by the description of their BlobLoc; null if unreadable
};

}  // namespace kiv
