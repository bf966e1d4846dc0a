#pragma once

#include <optional>

#include "core/base/Date.h"
#include "core/base/Json.h"
#include "core/http/DataTransferDelegate.h"

// A plan's limit on uploads: none, always, or in a window of the day, in local time.
namespace kiv::BackupPlanTransferRate {

HTTPThrottle currentThrottle(const Json& transferRateJSON, Date now);
// When to ask for the limit again; absent when it cannot change.
std::optional<Date> earliestNextThrottleChange(const Json& transferRateJSON, Date now);

}  // namespace kiv::BackupPlanTransferRate
