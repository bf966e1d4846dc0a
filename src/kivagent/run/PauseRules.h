#pragma once

#include <optional>
#include <string>

#include "core/base/Date.h"
#include "model/BackupPlan.h"

namespace kiv {

// When a plan pauses its runs: in a window of the day, and on battery power.
class PauseRules final {
 public:
  explicit PauseRules(const BackupPlan& plan);

  // Why a run has to pause now; the user may have paused it until some date.
  std::optional<std::string> pauseReason(Date now, std::optional<Date> manualResumeDate, bool isOnBatteryPower) const;

 private:
  bool isInWindow(Date now) const;

  const bool pausesOnBattery_;
  std::string from_, to_;                     // as the plan has them
  std::optional<int> fromMinute_, toMinute_;  // of the day, in local time; absent without a window
};

}  // namespace kiv
