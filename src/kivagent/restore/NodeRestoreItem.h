#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "backupset/format/Node.h"

namespace kiv {

class RestoreItemWorker;
class TreeRestoreItem;

// One entry of a directory, to be restored by one worker. A file is written beside its place, with all that belongs to
// it, and then takes it: what was there before stays whole until then, and goes only then.
struct NodeRestoreItem {
  std::shared_ptr<TreeRestoreItem> directory;
  size_t index = 0;  // there

  const Node& node() const;
  const std::string& name() const;
  std::string path() const;

  void process(RestoreItemWorker& worker) const;
};

}  // namespace kiv
