#pragma once

#include "kivagent/activity/ActivityErrorRecorder.h"
#include "model/Activity.h"

namespace kiv {

// Hears of the jobs that clients follow, and keeps their errors. Called from any thread. A job doesn't wait for what
// the host does about an activity.
class JobHost : public ActivityErrorStore {
 public:
  virtual void activityDidChange(const Activity& activity) = 0;  // the last one has a finishedDate
};

}  // namespace kiv
