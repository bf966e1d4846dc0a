#include "kivagent/run/PauseRules.h"

#include <charconv>
#include <ctime>

#include "core/base/LocalFormats.h"
#include "core/base/ZoLog.h"

namespace kiv {

// "22:05"
static std::optional<int> minuteOfDay(const std::string& text) {
  const size_t colon = text.find(':');
  if (colon == std::string::npos || text.find(':', colon + 1) != std::string::npos) return std::nullopt;
  int hour = 0, minute = 0;
  std::from_chars(text.data(), text.data() + colon, hour);
  std::from_chars(text.data() + colon + 1, text.data() + text.size(), minute);
  return hour * 60 + minute;
}

PauseRules::PauseRules(const BackupPlan& plan) : pausesOnBattery_(plan.pauseOnBattery) {
  if (!json::truth(plan.scheduleJSON, "pauseDuringWindow").value_or(false)) return;
  from_ = json::text(plan.scheduleJSON, "pauseFrom").value_or("");
  to_ = json::text(plan.scheduleJSON, "pauseTo").value_or("");
  fromMinute_ = minuteOfDay(from_);
  toMinute_ = minuteOfDay(to_);
  if (!fromMinute_) LOG_WARN("invalid pause-from: {}", from_);
  if (!toMinute_) LOG_WARN("invalid pause-to: {}", to_);
}

bool PauseRules::isInWindow(Date now) const {
  if (!fromMinute_ || !toMinute_) return false;
  const time_t seconds = wholeSecondsSince1970(now);
  tm local;
  ::localtime_r(&seconds, &local);
  const int minute = local.tm_hour * 60 + local.tm_min;
  if (*fromMinute_ <= *toMinute_) return *fromMinute_ <= minute && minute < *toMinute_;
  return minute >= *fromMinute_ || minute < *toMinute_;
}

std::optional<std::string> PauseRules::pauseReason(Date now, std::optional<Date> manualResumeDate,
                                                   bool isOnBatteryPower) const {
  if (manualResumeDate && now <= *manualResumeDate) return "Paused until " + localText(*manualResumeDate);
  if (isInWindow(now)) return fmt::format("Paused between {} and {}", from_, to_);
  if (pausesOnBattery_ && isOnBatteryPower) return "Paused while on battery power";
  return std::nullopt;
}

}  // namespace kiv
