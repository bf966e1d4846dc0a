#include "platform/NoIdleSleep.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include "core/base/Error.h"
#include "core/base/ZoLog.h"

namespace kiv {

void NoIdleSleep::activate() {
  if (process_) return;
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) {
    LOG_WARN("{}", posixError(errno, "error disabling idle sleep"));
    return;
  }
  const Descriptor output(ends[0]);
  input_ = Descriptor(ends[1]);

  // The lock lasts as long as the command, and "cat" as long as its input.
  const char* const arguments[] = {inhibitor_.c_str(), "--what=idle", "--who=Kiv", "--why=KivNoSleep",
                                   "--mode=block",     "/bin/cat",    nullptr};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, output.get(), 0);
  posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
  const int error =
      ::posix_spawn(&process_, inhibitor_.c_str(), &actions, nullptr, const_cast<char**>(arguments), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (error) {
    process_ = 0;
    input_.reset();
    LOG_INFO("{}", posixError(error, "idle sleep can't be disabled"));
  } else {
    LOG_DEBUG("asserted no-idle-sleep");
  }
}

void NoIdleSleep::deactivate() {
  if (!process_) return;
  input_.reset();
  int status = 0;
  while (::waitpid(process_, &status, 0) < 0 && errno == EINTR) continue;
  process_ = 0;
  if (status != 0)
    LOG_WARN("idle sleep was not disabled: the login manager refused, or there is none");
  else
    LOG_DEBUG("removed no-idle-sleep assertion");
}

}  // namespace kiv
