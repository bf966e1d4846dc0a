#include "platform/NoIdleSleep.h"

#include <fcntl.h>

#include "core/base/ZoLog.h"
#include "platform/linux/Launch.h"

namespace kiv {

void NoIdleSleep::activate() {
  if (process_) return;
  Pipe input;
  const Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
  if (!nowhere || !input.open()) {
    LOG_WARN("{}", posixError(errno, "error disabling idle sleep"));
    return;
  }
  // The lock lasts as long as the command, and "cat" as long as its input.
  const Launch launch{inhibitor_, {"--what=idle", "--who=Kiv", "--why=KivNoSleep", "--mode=block", "/bin/cat"}};
  const auto process = launch.start(input.readEnd.get(), nowhere.get(), nowhere.get());
  if (!process) {
    LOG_INFO("idle sleep can't be disabled: {}", process.error());
    return;
  }
  process_ = *process;
  input_ = std::move(input.writeEnd);
  LOG_DEBUG("asserted no-idle-sleep");
}

void NoIdleSleep::deactivate() {
  if (!process_) return;
  input_.reset();
  if (waitForExit(std::exchange(process_, 0)) != 0)
    LOG_WARN("idle sleep was not disabled: the login manager refused, or there is none");
  else
    LOG_DEBUG("removed no-idle-sleep assertion");
}

}  // namespace kiv
