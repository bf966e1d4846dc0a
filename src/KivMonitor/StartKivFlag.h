#pragma once

#include <string>

#include "core/base/Result.h"

namespace kiv {

// An empty file that asks the next monitor to open the desktop application: an update replaces both. Any thread.
struct StartKivFlag {
  static std::string path();
  static Result<> create();
  static bool exists();
  static Result<> remove();  // harmless without one
};

}  // namespace kiv
