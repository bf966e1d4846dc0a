#pragma once

#include "core/base/Result.h"

namespace kiv {

// What started this process as a service, and holds back whoever waits for it.
struct ServiceManager {
  static Result<> tellReady();  // does nothing when nobody asked for it
};

}  // namespace kiv
