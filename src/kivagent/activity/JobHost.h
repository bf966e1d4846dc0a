#pragma once

#include "model/Activity.h"

namespace kiv {

// Hears of the jobs that clients follow. Called from any thread; nobody waits for what is done about it.
class JobHost {
 public:
  virtual ~JobHost() = default;
  virtual void activityDidChange(const Activity& activity) = 0;  // the last one has a finishedDate
};

}  // namespace kiv
