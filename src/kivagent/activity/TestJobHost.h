#pragma once

#include <mutex>

#include "kivagent/activity/JobHost.h"

namespace kiv {

// For tests of jobs: keeps their last activity.
struct TestJobHost final : JobHost {
  void activityDidChange(const Activity& activity) override {
    const std::lock_guard lock(mutex);  // several jobs may run
    last = activity;
  }
  Result<> insertActivityErrors(const std::vector<ActivityError>&, const std::string&) override { return {}; }

  std::mutex mutex;
  Activity last;
};

}  // namespace kiv
