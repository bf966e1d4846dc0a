#pragma once

#include "core/base/Date.h"
#include "core/base/Result.h"
#include "core/io/Descriptor.h"

namespace kiv {

struct WakeAlarm {
  // Wakes the computer from sleep at the date, if the descriptor is still open then. Alarms don't affect each other.
  // Gives an empty descriptor where the agent may not wake the computer: that takes root's rights, which containers
  // often lack.
  static Result<Descriptor> at(Date date);
};

}  // namespace kiv
