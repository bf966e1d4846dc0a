#pragma once

#include "core/base/Date.h"

namespace kiv {

struct Exe {
  // The date of this version, not of the build: the same sources give the same program.
  static Date dateCompiled() { return Date(std::chrono::seconds(1'791'318'781)); }
};

}  // namespace kiv
