#pragma once

#include <optional>
#include <string>

#include "KivMonitor/MonitorState.h"
#include "model/Activity.h"
#include "model/BackupPlan.h"

namespace kiv {

// What the monitor knows of a plan, and how it says it.
struct PlanEntry {
  BackupPlan plan;
  std::optional<Activity> activity;  // the latest backup
  std::string nextBackup = "Next backup: ?";

  uint64_t errorCount() const { return activity ? activity->errorCount : 0; }
  bool isBusy() const { return activity && !activity->finishedDate && !activity->pauseReason; }
  BackupMenuItem menuItem() const;
};

}  // namespace kiv
