#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "backupset/format/Node.h"

namespace kiv {

class RestoreItemWorker;
class TreeRestoreItem;

// One entry of a directory, to be restored by one worker. A file is written under a temporary name, with all its
// metadata, and then moved to its place. Until then, a file that was there before stays whole.
struct NodeRestoreItem {
  std::shared_ptr<TreeRestoreItem> directory;
  size_t index = 0;  // in the directory

  const Node& node() const;
  const std::string& name() const;
  std::string path() const;

  void process(RestoreItemWorker& worker) const;
};

}  // namespace kiv
