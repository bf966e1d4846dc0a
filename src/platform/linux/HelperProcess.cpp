#include "platform/HelperProcess.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "core/base/ZoLog.h"
#include "platform/linux/Launch.h"

namespace kiv {

Result<std::unique_ptr<HelperProcess>> HelperProcess::start(const std::string& path, uid_t uid) {
  Pipe in, out;
  if (!in.open() || !out.open()) return fail(posixError(errno, "failed to launch " + path));
  const pid_t pid = TRY(Launch{.path = path, .uid = uid}.start(in.readEnd.get(), out.writeEnd.get(), STDERR_FILENO));
  return std::unique_ptr<HelperProcess>(new HelperProcess(pid, std::move(in.writeEnd), std::move(out.readEnd)));
}

HelperProcess::~HelperProcess() {
  ::kill(pid_, SIGKILL);
  // A process that waits for a file system that no longer answers can't be ended before that does.
  for (int tries = 0; tries < 100; ++tries) {
    if (::waitpid(pid_, nullptr, WNOHANG) != 0) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  LOG_WARN("process {} doesn't end", pid_);
}

}  // namespace kiv
