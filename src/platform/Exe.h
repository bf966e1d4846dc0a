#pragma once

#include "core/base/Date.h"

namespace kiv {

struct Exe {
  // Of this version, not of this copy: the same sources give the same program.
  static Date dateCompiled() { return Date(std::chrono::seconds(1'791'318'781)); }
};

}  // namespace kiv
