#pragma once

#include "core/base/Result.h"

namespace kiv {

struct FullDiskAccess {
  // Whether this process can read the files of every user. An ordinary user has what there is to have: his own. Root
  // may lack the right, in a container for instance.
  static Result<bool> granted();
};

}  // namespace kiv
