#pragma once

#include "core/base/Result.h"

namespace kiv {

struct FullDiskAccess {
  // Whether this process can read all that its user should be able to read. That is always true for ordinary users.
  // Root may lack the right to read the files of every user, for instance in a container.
  static Result<bool> granted();
};

}  // namespace kiv
