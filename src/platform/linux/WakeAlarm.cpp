#include "platform/WakeAlarm.h"

#include <sys/timerfd.h>

#include "core/base/ZoLog.h"

namespace kiv {

// Before the computer sleeps, the kernel sets the hardware clock's alarm to the earliest timer of this kind.
Result<Descriptor> WakeAlarm::at(Date date) {
  Descriptor timer(timerfd_create(CLOCK_REALTIME_ALARM, TFD_CLOEXEC | TFD_NONBLOCK));
  if (!timer && (errno == EPERM || errno == EINVAL)) {
    LOG_INFO("no right to wake the computer from sleep");
    return timer;
  }
  const auto [seconds, nanoseconds] = timespecOf(date);
  const itimerspec setting{.it_value = {.tv_sec = seconds, .tv_nsec = nanoseconds}};
  if (!timer || timerfd_settime(timer.get(), TFD_TIMER_ABSTIME, &setting, nullptr) != 0)
    return fail(posixError(errno, "failed to set wake alarm"));
  return timer;
}

}  // namespace kiv
